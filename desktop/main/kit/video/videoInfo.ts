import type { JsonRecord } from '../../../../shared/narrow'
import { readOnce } from '../../base/readOnce'
import { ffprobePath, run } from '../../media/ffmpeg'
import { lastPacketSeconds, probe } from '../../media/probe'
import { shownPicture } from '../../media/shownPicture'

/** Frame n is the picture that a player shows n frame lengths after the start, whatever rate the file was written at. */
export type KitVideoInfo = {
  file: string
  width: number
  height: number
  fps: number
  /** The same, as the file has it: 30000/1001. */
  rate: string
  frames: number
  /** By how many seconds a seek may come out behind its aim. */
  seeksLate: number
  duration: number
  /** The stream that holds the picture. */
  stream: number
  /** Filters that come before all others. */
  shown: string[]
}

export const videoInfo = readOnce(read)

// Where pictures were left out, a seek may come out behind the pause that it aimed into.
const LONGEST_PAUSE = 5

async function read(file: string): Promise<KitVideoInfo> {
  const { width, height, fps, rate, duration, picture, startSeconds, seeksLate } = await probe(file)
  const entries = 'stream=nb_read_packets,start_time,duration'
  const what = ['-select_streams', String(picture.stream), '-count_packets', '-show_entries', entries]
  const answer = await run(ffprobePath(), ['-v', 'error', ...what, '-of', 'json', '-i', file])
  const [stream = {}] = (JSON.parse(answer) as { streams: JsonRecord[] }).streams
  const start = Number(stream.start_time) || startSeconds
  // Matroska files tell of each stream only when it ends, or how long it is: that depends on who wrote them.
  const seconds = Number(stream.duration) || (await lastPacketSeconds(file, picture.stream, duration)) - start
  const packets = Number(stream.nb_read_packets) || 0
  const { frames, isSteady } = framesOf(packets, fps, { seconds, lateSeconds: start - startSeconds })
  return {
    file,
    width,
    height,
    duration,
    rate: /^0|\/0/.test(rate) ? '30/1' : rate,
    fps,
    frames,
    seeksLate: Math.max(seeksLate, isSteady ? 0 : LONGEST_PAUSE),
    stream: picture.stream,
    shown: await shownPicture(file),
  }
}

const OFF_BY_MOST = 3

/** Phones and screen recorders leave out pictures when nothing moves: then the time tells how many frames there are. */
function framesOf(
  packets: number,
  fps: number,
  { seconds, lateSeconds }: { seconds: number; lateSeconds: number },
) {
  const byTime = Math.round(seconds * fps)
  const before = Math.round(Math.max(0, lateSeconds) * fps)
  const isSteady = byTime <= 0 || Math.abs(packets - byTime) <= OFF_BY_MOST
  return { frames: Math.max(1, before + (isSteady ? packets : byTime)), isSteady }
}
