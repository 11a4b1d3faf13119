// What the player shows of a project's video. Not every video plays in the page, and the core makes a copy of those.
import { useEffect, useState } from 'react'
import type { PlayableVideo } from '../../../bridge/projects'
import { bridge } from '../state/bridge'
import { useVideoBytes } from '../state/projects'
import type { Strings } from '../words/tables'
import { useStrings } from '../words/useStrings'
import type { FilmClock } from './clock'

/** Undefined until the core has answered; null when the video is not on this computer. */
type Film = PlayableVideo | null | undefined

const UNKNOWN = { progress: 0, duration: 0, width: 0, height: 0 }
/** The length of a long recording may have to be found first. */
const PATIENCE_MS = 500

const PROJECT_FILM = /^ry:\/\/media\/([\w-]+)$/
export const isProjectFilm = (src: string) => PROJECT_FILM.test(src)

export function useProjectFilm(src: string | undefined, clock: FilmClock) {
  const id = src && PROJECT_FILM.exec(src)?.[1]
  const bytes = useVideoBytes(id || '') ?? 0
  const [film, setFilm] = useState<Film>()
  const [failedId, setFailedId] = useState<string>()
  const fails = id === failedId
  const words = useStrings().film

  useEffect(() => {
    if (!id) return
    setFilm(undefined)
    const { playableVideo, onPlayableVideoChanged } = bridge()
    let live = true
    const answer = (film: Film) =>
      // What plays already goes on under its address.
      live && setFilm(now => (now && film && now.plays === film.plays ? { ...film, bytes: now.bytes } : film))
    playableVideo(id, fails).then(answer, () =>
      answer({ ...UNKNOWN, bytes, plays: fails ? 'never' : 'itself' }),
    )
    const tryItself = () => setFilm(now => (now === undefined ? { ...UNKNOWN, bytes, plays: 'itself' } : now))
    const timer = fails ? undefined : setTimeout(tryItself, PATIENCE_MS)

    const stopListening = onPlayableVideoChanged(({ project, video }) => {
      // A film is not torn away from who watches it: the better copy is there when it is opened the next time.
      const isFree = (now: Film) => now?.plays === 'not-yet' || (video.plays === 'copy' && !clock.playing)
      if (project === id) setFilm(now => (isFree(now) ? video : now))
    })
    return () => {
      live = false
      clearTimeout(timer)
      stopListening()
    }
  }, [id, bytes, fails, clock])

  return {
    film,
    /** The address to play; null while there is none. */
    address: src && film ? addressOf(src, film) : null,
    notice: noticeOf(film, words),
    /** The page could not play the address. */
    fail() {
      if (film?.plays === 'copy') setFilm({ ...film, plays: 'never' })
      else setFailedId(id)
    },
  }
}

/** The browser goes on with what it has read of an address, even when another file lies there by now. */
function addressOf(src: string, { plays, bytes }: PlayableVideo): string | null {
  if (plays === 'itself') return `${src}?${bytes}`
  return plays === 'copy' ? `${src}/copy?${bytes}` : null
}

function noticeOf(film: Film, words: Strings['film']): string {
  if (film?.plays === 'never') return words.cannotShow
  return film?.plays === 'not-yet' ? words.preparing(Math.round(film.progress * 100)) : ''
}
