/*
 * Runs plainText over pairs of Markdown and expected text; the Markdown itself, printed as JSON,
 * names each case.
 */
import { expect, test } from 'vitest'
import { plainText } from './plainText'

// In the star case the escaped star is set aside first, so the bold marks close around it and it
// comes back bare.
test.each([
  ['**Red** title with `gold` edge', 'Red title with gold edge'],
  ['# Title\n\n- one\n  * two\n> said', 'Title\n\none\n  two\nsaid'],
  ['***both*** and *one* and _other_, ~~gone~~', 'both and one and other, gone'],
  ['file_name_here is 2*3*4', 'file_name_here is 2*3*4'],
  ['a\n---\nb', 'a\n\nb'],
  ['[seen](https://a.b) [unseen](a b)', 'seen [unseen](a b)'],
  ['```ts\nconst a = 1\n```', 'const a = 1'],
  ['So:\n\n```sh\n# *all* of them\n- `ls`\n```\n- **done**', 'So:\n\n# *all* of them\n- `ls`\ndone'],
  ['**`- Alex`** and `__init__.py`, ```a `b` c```', '- Alex and __init__.py, a `b` c'],
  ['**\\*** is a star, `\\*` is not', '* is a star, \\* is not'],
  ['*.mp4 and *.mov, 2 ** 3 ** 4, block__part__name', '*.mp4 and *.mov, 2 ** 3 ** 4, block__part__name'],
])('%j', (markdown, text) => expect(plainText(markdown)).toBe(text))
