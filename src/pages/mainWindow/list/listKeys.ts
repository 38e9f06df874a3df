import { foldCase } from '#main/foundation/foldCase.ts'
import { attempt } from '#pages/composables/attempt.ts'
import { pressedKey } from '#pages/composables/pressedKey.ts'
import { warnOfMissingTexts } from '#pages/search/searchState.ts'
import { createTypeAhead } from '#platform/shared/typeAhead.ts'
import { groupedList, shownQuery } from './listState.ts'
import { correspondentOf } from './rowContent.ts'
import {
  canSelectWholeView,
  cursorKey,
  cursorPlace,
  selectedKeys,
  selectLoadedRows,
  selectRow,
  selectWholeView,
} from './selection.ts'

const findByName = createTypeAhead(foldCase)

/** Moves the cursor and the selection by a key. False for a key that is not the list's, as the space bar on the opened row. */
export function moveByKey(event: KeyboardEvent, rowsInSight: number): boolean {
  const { key, shiftKey, altKey } = event
  const withMod = event.ctrlKey || event.metaKey
  const { groups } = groupedList.value
  const last = groups.length - 1
  const at = cursorPlace()
  const page = Math.max(rowsInSight - 1, 1)
  const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page }
  // The first arrow takes the row that the keyboard is on, if nothing is selected yet.
  const step = selectedKeys.value.size === 0 && !withMod && key.startsWith('Arrow') ? 0 : steps[key]
  const to = key in steps ? at + step! : { Home: 0, End: last }[key]

  if (altKey) return false
  if (to !== undefined)
    selectRow(Math.min(Math.max(to, 0), last), shiftKey ? 'extend' : withMod ? 'cursor' : 'only')
  else if (pressedKey(event) === 'Mod+A') selectAll()
  else if (
    key === ' ' &&
    !withMod &&
    selectedKeys.value.size === 1 &&
    selectedKeys.value.has(cursorKey.value ?? '')
  )
    return false
  else if (key === ' ') selectRow(Math.max(at, 0), shiftKey ? 'extend' : withMod ? 'toggle' : 'only')
  else if (key.length === 1 && !withMod)
    selectRow(findByName(event, at, groups.length, place => correspondentOf(groups[place]!.mails[0]!).name))
  else return false
  return true
}

/** Also what the list has not loaded yet. */
export function selectAll(): void {
  if (shownQuery.value?.view.criteria) void warnOfMissingTexts()
  if (canSelectWholeView.value) void attempt(selectWholeView)
  else selectLoadedRows()
}
