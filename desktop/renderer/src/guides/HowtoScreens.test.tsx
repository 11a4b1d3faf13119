// @vitest-environment happy-dom
import { act } from 'react'
import { expect, test } from 'vitest'
import en from '../../../../howto/Pic/guide.en.md?raw'
import { parseGuide } from '../../../../kits/help-tips/guideMarkdown'
import { markKey, stepLines, stepTargets } from '../../../../kits/help-tips/guideSteps'
import { setMark } from '../../../../kits/help-tips/guideStore'
import { control, isShown, show } from '../state/testPage'
import { HowtoSection } from './HowtoScreens'
import { GUIDE } from './tutorial'

// Walks through the real English guide, so the test follows its steps as they change.
test('the sidebar ticks the tutorial off with its last step', async () => {
  await show(<HowtoSection />)
  for (const line of stepLines(parseGuide(en))) {
    // Checked before each line is marked: with three lines, after none, one and two of them. A
    // tick that comes too early fails here.
    expect(isShown('howto-finished')).toBe(false)
    for (const { index } of stepTargets(line))
      await act(async () => setMark(GUIDE, markKey(line.line, index), 'done'))
  }
  // The sidebar's tick has no visible words, so its text is empty and the title carries them.
  expect([control('howto-finished').title, control('howto-finished').textContent]).toEqual(['Done', ''])
})
