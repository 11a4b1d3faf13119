// The guides that show a member where to press.
import type { HelpWords } from '../../../../kits/help-tips/helpHost'
import { say } from './say'

/**
 * `satisfies` checks the keys against `HelpWords` and types the parameters, while `typeof en`
 * below keeps the exact shape.
 */
export const en = {
  guide: {
    entry: 'Help',
    dragEntry: 'Click for guides; drag to move',
    dot: 'A guide you have not seen yet',
    collapse: 'Collapse',
    drag: 'Drag to move',
    select: 'Which guide',
    group: { mockup: 'This mockup', page: 'This page', basics: 'Lumaquill basics' },
    // The arrow runs at each call, so `say` picks up the rules that `reworded` sets around it; a
    // plain template would skip them.
    greeting: title => say`New to “${title}”? Every blue word below is clickable and takes you there.`,
    more: title => say`More actions for “${title}”`,
    restart: 'Start over',
    // The label comes last, after a colon, so it needs no grammar of its own: 'Export' gives “…the
    // first of its kind: Export”.
    soft: label => say`You don't have that one, so here is the first of its kind: ${label}`,
    waiting: label => say`“${label}” is not there yet: finish the steps above first, then click it.`,
    gotIt: 'Got it',
    missing: label => say`Could not find “${label}”; the screen may have changed.`,
    skip: 'Skip',
    actionMissing: label => say`“${label}” is not registered`,
    recommended: 'Recommended',
    empty: 'No guides here yet.',
  } satisfies HelpWords,
}

/**
 * Parameters take their types from `en`, and a key left out fails to compile.
 */
export const zh: typeof en = {
  guide: {
    entry: '帮助',
    dragEntry: '点开看指引；按住可拖到别处',
    dot: '有没看过的指引',
    collapse: '收起',
    drag: '按住拖到别处',
    select: '看哪份指引',
    group: { mockup: '这个样机', page: '这一页', basics: 'Lumaquill 基础' },
    greeting: title => say`第一次用「${title}」？下面蓝色的字都能点，点了带你过去。`,
    more: title => say`「${title}」的更多操作`,
    restart: '重新看一遍',
    soft: label => say`你这里没有那一个，先指给你同类的第一个：${label}`,
    waiting: label => say`还没出现「${label}」：先把上面的步骤做完，再点它。`,
    gotIt: '知道了',
    missing: label => say`没找到「${label}」，界面可能改过了。`,
    skip: '跳过',
    actionMissing: label => say`「${label}」还没有登记`,
    recommended: '推荐',
    empty: '这里还没有指引。',
  },
}
