// The guide that shows a new member where to press.
import { say } from './say'

export const en = {
  guide: {
    collapse: 'Collapse',
    drag: 'Drag to move',
    restart: 'Start over',
    soft: (label: string) => say`You don't have that one, so here is the first of its kind: ${label}`,
    waiting: (label: string) =>
      say`“${label}” is not there yet: finish the steps above first, then click it.`,
    gotIt: 'Got it',
    missing: (label: string) => say`Could not find “${label}”; the screen may have changed.`,
    skip: 'Skip',
  },
}

export const zh: typeof en = {
  guide: {
    collapse: '收起',
    drag: '按住拖到别处',
    restart: '重新看一遍',
    soft: label => say`你这里没有那一个，先指给你同类的第一个：${label}`,
    waiting: label => say`还没出现「${label}」：先把上面的步骤做完，再点它。`,
    gotIt: '知道了',
    missing: label => say`没找到「${label}」，界面可能改过了。`,
    skip: '跳过',
  },
}
