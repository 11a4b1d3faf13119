/*
 * Draws the usage lines of the current language as a bulleted list, keyed by their text.
 */
import { useStrings } from '../words/useStrings'

export const UsageNotes = () => (
  <ul className="list-disc space-y-1.5 pl-4 marker:text-muted-foreground">
    {useStrings().usageLines.map(line => (
      <li key={line}>{line}</li>
    ))}
  </ul>
)
