// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { besideAll } from './panelPlace'

beforeEach(() => {
  // The places are computed from the window's size, so the expected numbers hold only for 1280 by
  // 800.
  vi.stubGlobal('innerWidth', 1280)
  vi.stubGlobal('innerHeight', 800)
})

/**
 * At home the panel spans 912 to 1264 across and 368 to 728 down.
 */
const home = { right: 16, bottom: 72 }
const size = { width: 352, height: 360 }
const chat = new DOMRect(960, 44, 320, 756)
const underHome = new DOMRect(1000, 700, 100, 40)
/**
 * Blocks the place beside the chat, 592 to 944 across, so the panel moves on to 1280 - 800 + 16 =
 * 496.
 */
const leftOfChat = new DOMRect(800, 500, 100, 40)

test.each([
  { what: 'nothing in its way', boxes: [new DOMRect(100, 100, 50, 50)], place: home },
  { what: 'a control', boxes: [underHome], place: { right: 296, bottom: 72 } },
  { what: 'the chat', boxes: [chat], place: { right: 336, bottom: 72 } },
  { what: 'the chat and a control beside it', boxes: [chat, leftOfChat], place: { right: 496, bottom: 72 } },
  {
    what: 'no room beside all',
    boxes: [new DOMRect(0, 0, 1280, 800), underHome],
    place: { right: 296, bottom: 72 },
  },
])('the guide makes room: $what', ({ boxes, place }) => expect(besideAll(home, size, boxes)).toEqual(place))
