// What the player shows of a project's video. Not every video plays in the page, and the core makes a copy of those.
import { useEffect, useState } from 'react'
import type { PlayableVideo } from '../../../bridge/projects'
import { bridge } from '../state/bridge'
import type { Strings } from '../words/tables'
import { useStrings } from '../words/useStrings'
import type { FilmClock } from './clock'

/** Undefined until the core has answered; null when the video is not on this computer. */
type Film = PlayableVideo | null | undefined

const UNKNOWN = { progress: 0, duration: 0, width: 0, height: 0 }

const PROJECT_FILM = /^ry:\/\/media\/([\w-]+)$/
export const isProjectFilm = (src: string) => PROJECT_FILM.test(src)

export function useProjectFilm(src: string | undefined, clock: FilmClock) {
  const id = src && PROJECT_FILM.exec(src)?.[1]
  const [film, setFilm] = useState<Film>()
  const words = useStrings().film

  useEffect(() => {
    if (!id) return
    setFilm(undefined)
    const stopAsking = ask(id, { fails: false }, setFilm)
    const stopListening = bridge().onPlayableVideoChanged(({ project, video }) => {
      // A film is not torn away from who watches it: the better copy is there when it is opened the next time.
      const isFree = (now: Film) => now?.plays === 'not-yet' || (video.plays === 'copy' && !clock.playing)
      if (project === id) setFilm(now => (isFree(now) ? video : now))
    })
    return () => {
      stopAsking()
      stopListening()
    }
  }, [id, clock])

  return {
    film,
    /** The address to play; null while there is none. */
    address: src && film?.plays === 'itself' ? src : film?.plays === 'copy' ? `${src}/copy` : null,
    notice: noticeOf(film, words),
    /** The page could not play the address. */
    fail() {
      if (!id || !film) return
      if (film.plays === 'copy') return setFilm({ ...film, plays: 'never' })
      setFilm({ ...film, plays: 'not-yet', progress: 0 })
      ask(id, { fails: true }, setFilm)
    },
  }
}

function noticeOf(film: Film, words: Strings['film']): string {
  if (film?.plays === 'never') return words.cannotShow
  return film?.plays === 'not-yet' ? words.preparing(Math.round(film.progress * 100)) : ''
}

function ask(id: string, { fails }: { fails: boolean }, answer: (film: Film) => void) {
  let live = true
  bridge()
    .playableVideo(id, fails)
    .then(film => live && answer(film))
    .catch(() => live && answer({ ...UNKNOWN, plays: fails ? 'never' : 'itself' }))
  return () => {
    live = false
  }
}
