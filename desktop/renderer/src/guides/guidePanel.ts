// Which guide stands open.
export const GUIDE = 'howto.pic'
export const useHowtoGuideHere = () => false
export const useGuideOpen = () => false
/**
 * Takes a guide's name and ignores it: calling it changes nothing.
 */
export const openGuidePanel = (_guide: string) => {}
export const closeGuidePanel = () => {}
