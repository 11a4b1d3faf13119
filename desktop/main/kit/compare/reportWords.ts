// Words of the comparison's report by which the fit finds its way in it. The report is read by agents, and always
// Chinese.

/** In the line of a colour that lies behind everything on both sides. */
export const FULL = '铺满'
/** In the line of a colour whose bands all fit. */
export const ALL_CLOSE = '都差不到'
export const VERDICT = '结论：'

/** How the entry of a frame begins. */
export const frameTag = (frame: number) => `f${frame} `
