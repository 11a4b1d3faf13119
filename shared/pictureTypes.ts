/** The content types of pictures that every page can show, by the ending of their file. */
export const PICTURE_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
}

/** The pictures that a member can bring in as projects. */
export const PICTURE_FILE = /\.(jpe?g|png|webp)$/i
