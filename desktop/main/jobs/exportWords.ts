/*
 * Holds the English and Chinese words for ended tasks and picks a title by kind and outcome, with
 * a body that names the task.
 */
import type { NamesLanguage } from '../../bridge/account'
import type { ExportTask } from '../../bridge/exports'

const EXPORT_WORDS = {
  en: {
    done: 'Export finished',
    failed: 'Export failed',
    uploaded: 'Upload finished',
    uploadFailed: 'Upload failed',
    made: 'Effect made',
    makeFailed: 'Making the effect failed',
    // Only 1 takes the singular: 0 gives "0 effects".
    many: (count: number) => `${count} effect${count === 1 ? '' : 's'}`,
  },
  zh: {
    done: '导出完成',
    failed: '导出失败',
    uploaded: '上传完成',
    uploadFailed: '上传失败',
    made: '特效做好了',
    makeFailed: '特效没做成',
    many: (count: number) => `${count} 个特效`,
  },
}

/** What the desktop notice of an ended task says. */
export function noticeWords(task: ExportTask, ok: boolean, lang: NamesLanguage) {
  const words = EXPORT_WORDS[lang]
  // An export of several effects is told by its count, such as "3 effects"; other kinds show the
  // task's name.
  const body = task.kind === 'effects' ? words.many(task.count) : task.name
  if (task.kind === 'effect-upload') return { title: ok ? words.uploaded : words.uploadFailed, body }
  if (task.kind === 'effect-make') return { title: ok ? words.made : words.makeFailed, body }
  return { title: ok ? words.done : words.failed, body }
}
