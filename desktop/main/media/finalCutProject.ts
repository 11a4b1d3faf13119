// The FCPXML project of a Final Cut package: the member's video with the transparent overlay on a lane above it.

import { pathToFileURL } from 'node:url'
import { LATE_START } from './probe'

export const OVERLAY_NAME = 'Subtitles (transparent)'

export type FinalCutVideo = {
  name: string
  file: string
  width: number
  height: number
  duration: number
  hasAudio: boolean
  /** The frame rate is num/den. */
  num: number
  den: number
  /** The file's own time at its first moment. */
  startSeconds: number
}

export function finalCutProject(video: FinalCutVideo, overlayFile: string): string {
  const { width, height, num, den } = video
  const name = xmlText(video.name)
  const framesOf = (seconds: number) => Math.round((seconds * num) / den)
  const time = (frames: number) => (frames === 0 ? '0s' : `${frames * den}/${num}s`)
  // Editing programs count from the file's 0, and show nothing until it begins.
  const before = video.startSeconds < LATE_START ? 0 : framesOf(video.startSeconds)
  const frames = framesOf(video.duration)
  const length = time(frames)
  const start = time(before)
  const media = (file: string) => `kind="original-media" src="${xmlText(pathToFileURL(file).href)}"`
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE fcpxml>
<fcpxml version="1.10">
  <resources>
    <format id="r1" name="Lumaquill" frameDuration="${den}/${num}s" width="${width}" height="${height}"/>
    <asset id="r2" name="${name}" start="0s" duration="${time(before + frames)}" hasVideo="1" hasAudio="${video.hasAudio ? 1 : 0}" format="r1">
      <media-rep ${media(video.file)}/>
    </asset>
    <asset id="r3" name="${OVERLAY_NAME}" start="0s" duration="${length}" hasVideo="1" format="r1">
      <media-rep ${media(overlayFile)}/>
    </asset>
  </resources>
  <library>
    <event name="Lumaquill">
      <project name="${name} · Lumaquill">
        <sequence format="r1" duration="${length}" tcStart="0s" tcFormat="NDF">
          <spine>
            <asset-clip ref="r2" offset="0s" name="${name}"${before > 0 ? ` start="${start}"` : ''} duration="${length}" format="r1">
              <asset-clip ref="r3" lane="1" offset="${start}" name="${OVERLAY_NAME}" duration="${length}" format="r1"/>
            </asset-clip>
          </spine>
        </sequence>
      </project>
    </event>
  </library>
</fcpxml>
`
}

const xmlText = (text: string) =>
  text
    // biome-ignore lint/suspicious/noControlCharactersInRegex: XML knows no way to write them
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f]/g, '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
