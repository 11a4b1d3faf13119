import { Ellipsis } from 'lucide-react'
import { useStrings } from '../words/useStrings'
import { Button } from './ui/button'
import { DropdownMenuTrigger } from './ui/dropdownMenu'

/** The three dots that open the menu of what stands beside them. */
export function MoreTrigger({ uiId, className }: { uiId: string; className?: string }) {
  const { more } = useStrings()
  return (
    <DropdownMenuTrigger asChild>
      <Button
        variant="ghost"
        size="icon-xs"
        data-ui-id={uiId}
        aria-label={more}
        title={more}
        className={className}
      >
        <Ellipsis />
      </Button>
    </DropdownMenuTrigger>
  )
}
