/**
 * What a scale filter must be told to read a video's colours as the member sees them: ffmpeg reads an HD video that
 * does not name its colours as if it were old television, browsers do not.
 */
export function shownColors(colorSpace: string, heightPx: number): string {
  const isUntold = !colorSpace || /^(unknown|reserved|N\/A)/.test(colorSpace)
  return isUntold && heightPx >= 720 ? ':in_color_matrix=bt709' : ''
}
