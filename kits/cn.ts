import { type ClassNameValue, twMerge } from 'tailwind-merge'

/** One class text. Of two utility classes that set the same style the later one stays. */
export const cn = (...parts: ClassNameValue[]) => twMerge(...parts)
