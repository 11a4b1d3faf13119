import type { CSSProperties } from 'react'

/** A still that fills its place. Until the core has taken it there is no broken picture to be seen. */
export const StillImage = ({ src, style }: { src: string; style?: CSSProperties }) => (
  <img
    src={src}
    alt=""
    draggable={false}
    onError={({ currentTarget }) => {
      currentTarget.style.visibility = 'hidden'
    }}
    className="size-full object-cover"
    style={style}
  />
)
