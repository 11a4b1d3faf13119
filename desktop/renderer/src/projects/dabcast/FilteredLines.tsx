// The lines of one kind. The choice is kept here, so that another one leaves the film and all else around it alone.
import { type ReactNode, useMemo, useState } from 'react'
import { Segmented } from '../../components/ui/segmented'
import { useStrings } from '../../words/useStrings'
import { type Filter, LineList, type ListProps } from './LineList'

export function FilteredLines({ children, ...props }: ListProps & { children: ReactNode }) {
  const { result, drawn } = props
  const t = useStrings()
  const [filter, setFilter] = useState<Filter>('all')
  const all = result.lines.length
  const flower = useMemo(
    () => result.lines.filter(({ id }) => drawn.styleOf(id) !== null).length,
    [result, drawn],
  )
  return (
    <>
      <Segmented
        size="sm"
        uiId="filter"
        label={t.filterLabel}
        value={filter}
        onChange={setFilter}
        options={[
          { id: 'all', label: t.filterAll, detail: all },
          { id: 'flower', label: t.filterFlower, detail: flower },
          { id: 'regular', label: t.filterRegular, detail: all - flower },
        ]}
      />
      {children}
      <LineList {...props} filter={filter} />
    </>
  )
}
