import { type ComponentType, type CSSProperties, createElement } from 'react'
import { type Composition, Screen } from './Screen'

export type ThumbnailProps<Props extends object> = Composition & {
  component: ComponentType<Props>
  inputProps?: Props
  frameToDisplay: number
  style?: CSSProperties
  className?: string
  /** Nothing here ever suspends; pages say it all the same. */
  noSuspense?: boolean
}

/** One frame, complete after a single synchronous render. Errors of the component go to whoever renders this. */
export function Thumbnail<Props extends object>({
  component,
  inputProps,
  frameToDisplay,
  noSuspense: _,
  ...screen
}: ThumbnailProps<Props>) {
  return (
    <Screen {...screen} frame={frameToDisplay}>
      {createElement(component, inputProps as Props)}
    </Screen>
  )
}
