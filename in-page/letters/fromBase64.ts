/**
 * Decodes base64 into bytes: atob gives one character for each byte.
 */
export const fromBase64 = (text: string) => Uint8Array.from(atob(text), character => character.charCodeAt(0))
