/*
 * Checks what the page sends before it reaches `pictures`. A project id that does not pass is
 * answered in the form its caller expects: a bad request, null, false or an empty list.
 */
import { asList } from '../../../shared/narrow'
import { isProjectId } from '../../../shared/projectIds'
import type { Handlers } from '../../bridge/contract'
import { aiPickOf, badRequest, enOrZh, textsOf, zhOrEn } from '../base/pageArguments'
import type { Pictures } from './createPictures'

export const pictureHandlers = (pictures: Pictures) =>
  ({
    // Only a real `true` searches anew; other truthy values go on with the known elements.
    findElements: (page, id, anew, names, ai) =>
      isProjectId(id)
        ? pictures.findElements(id, anew === true, page, zhOrEn(names), aiPickOf(ai))
        : badRequest(),
    addElement: (_page, id, styles, names) =>
      isProjectId(id) && Array.isArray(styles)
        ? pictures.addElement(id, textsOf(styles), enOrZh(names))
        : null,
    addWhole: (_page, id, names) => (isProjectId(id) ? pictures.addWhole(id, enOrZh(names)) : null),
    addBackground: (_page, id, names) => (isProjectId(id) ? pictures.addBackground(id, enOrZh(names)) : null),
    // The style has to pass the same id check as the project.
    wordElement: (_page, id, style, names) =>
      isProjectId(id) && isProjectId(style) ? pictures.wordElement(id, style, enOrZh(names)) : false,
    deleteElements: (_page, id, styles) =>
      isProjectId(id) ? pictures.deleteElements(id, textsOf(asList(styles))) : [],
  }) satisfies Partial<Handlers>
