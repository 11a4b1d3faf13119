// Which installed fonts an effect draws with, as the browser that draws it tells.

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeJson } from '../desktop/main/base/jsonFiles'
import type { Effects } from '../desktop/main/effects/createEffects'
import { testLibrary } from '../desktop/main/effects/testLibrary'
import { stageVersion } from '../desktop/main/effects/versions/effectVersion'
import { fontsOf } from '../desktop/main/effects/versions/versionFonts'
import { createFontFamilies } from '../desktop/main/media/fontFamilies'
import { startOffscreenPages } from '../tools/offscreenPages'

test('fonts that stand in for missing letters, and those that an effect names', async () => {
  // The pages need the effects to answer requests, and the effects need the pages to draw. The
  // variable breaks the circle: it is filled before the first page is asked for.
  let effects: Effects | null = null
  const pages = await startOffscreenPages(request => effects!.galleryResponse(request))
  try {
    const { start, put, putContent, home } = testLibrary({ openOffscreen: pages.openOffscreen })
    effects = start()
    const { id, dir } = put('Title')
    // Only 'own' is a token with a font file of the effect. The source below registers 'named'
    // itself, from an installed font.
    writeJson(join(dir, 'template.json'), {
      tokens: { own: { file: 'fonts/Poppins-SemiBold.ttf' } },
      effects: [{ class: 'a' }],
    })
    // One short cue for each font, so that the result holds one entry for each.
    putContent(
      dir,
      ['own', 'named'].map(font => ({ id: font, class: 'a', start: 0, end: 0.1, font })),
    )
    // Poppins has no Chinese letters, so 中文 must come from an installed font. The second cue draws
    // just 'Hi', which DejaVu Serif covers, and needs no fallback.
    writeFileSync(
      join(dir, 'src', 'Effect.tsx'),
      `const named = new FontFace('named', "local('DejaVu Serif')")
document.fonts.add(named)
void named.load()
export const Effect = ({ cue }: any) => <div style={{ fontFamily: cue.font }}>{cue.font === 'own' ? 'Hi 中文' : 'Hi'}</div>`,
    )
    // The version is staged from the built effect, so the build has to be finished first.
    await effects.ensureBuilt(dir)
    const about = { effect: id, name: 'Title', when: 'after' as const, app: '', os: '' }
    const version = await stageVersion(dir, id => join(home, id), about)
    const deps = { ...effects, ...createFontFamilies() }
    const fonts = await fontsOf(version!, join(home, version!.id), deps)
    // Fields that are not named here may differ, but the number of entries may not.
    expect(fonts).toMatchObject([
      { families: [], fallback: { families: ['own'], chars: '中文' }, locals: [] },
      { families: [], fallback: null, locals: ['DejaVu Serif'], name: 'DejaVuSerif' },
    ])
  } finally {
    // Either may be missing or half used if a step above has thrown. The effects are closed before
    // the pages they draw on.
    effects?.close()
    await pages.close()
  }
})
