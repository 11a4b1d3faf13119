// The FCPXML project of a Final Cut package: the member's video with the transparent overlay on a lane above it.

import { pathToFileURL } from 'node:url'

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
}

export function finalCutProject(video: FinalCutVideo, overlayFile: string): string {
  const { width, height, num, den } = video
  const name = xmlText(video.name)
  const length = fcpTime(video.duration, num, den)
  const media = (file: string) => `kind="original-media" src="${xmlText(pathToFileURL(file).href)}"`
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE fcpxml>
<fcpxml version="1.10">
  <resources>
    <format id="r1" name="Lumaquill" frameDuration="${den}/${num}s" width="${width}" height="${height}"/>
    <asset id="r2" name="${name}" start="0s" duration="${length}" hasVideo="1" hasAudio="${video.hasAudio ? 1 : 0}" format="r1">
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
            <asset-clip ref="r2" offset="0s" name="${name}" duration="${length}" format="r1">
              <asset-clip ref="r3" lane="1" offset="0s" name="${OVERLAY_NAME}" duration="${length}" format="r1"/>
            </asset-clip>
          </spine>
        </sequence>
      </project>
    </event>
  </library>
</fcpxml>
`
}

/** Whole frames, counted in units of 1/num s. */
export const fcpTime = (seconds: number, num: number, den: number) =>
  `${Math.round((seconds * num) / den) * den}/${num}s`

export const xmlText = (text: string) =>
  text
    // biome-ignore lint/suspicious/noControlCharactersInRegex: XML knows no way to write them
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f]/g, '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
