import { subscription } from '#platform/page/index.ts'
import { AppMsg } from '../model/messages.ts'
import { NARROW_BELOW_PX, THREE_COLUMNS_FROM_PX } from '../model/page-facts.ts'

/** Tells when the window gets room for more or fewer columns; zooming in counts too. */
export const windowWidth = subscription<AppMsg<'ChangedColumns'>>('vantrel/AppWindowWidth', (emit) => {
  const limits = [NARROW_BELOW_PX, THREE_COLUMNS_FROM_PX].map((width) => matchMedia(`(width >= ${width}px)`))
  const columns = () => 1 + limits.filter(({ matches }) => matches).length
  const tell = () => emit(AppMsg.ChangedColumns({ columns: columns() }))
  if (columns() < 3) tell()
  for (const limit of limits) limit.addEventListener('change', tell)
  return () => {
    for (const limit of limits) limit.removeEventListener('change', tell)
  }
})
