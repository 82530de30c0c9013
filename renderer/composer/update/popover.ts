import type { ComposerModel, ComposerProps } from '../model.ts'
import { offeredModels } from '../models/chosen-model.ts'
import { LOOSE_MATCH } from '../suggest/score-match.ts'
import { searchComposerSuggestions } from '../suggest/search.ts'
import { detectComposerTrigger } from '../suggest/trigger.ts'
import type { ComposerTrigger, SuggestionItem } from '../suggest/types.ts'

/** The suggestions that are shown, and which of them is highlighted. */
export interface Popover {
  readonly trigger: ComposerTrigger
  /** At least one. */
  readonly items: readonly SuggestionItem[]
  readonly index: number
  /** Enter takes the highlighted one. Otherwise it sends the prompt: nobody should lose one that ends in `/tmp`. */
  readonly enterPicks: boolean
}

export function openPopover(model: ComposerModel, props: ComposerProps): Popover | null {
  const { prompt, mentionIndex, mentionDismissedForPrompt, dismissedTriggerFrom } = model
  const trigger = prompt === mentionDismissedForPrompt ? null : detectComposerTrigger(prompt)
  if (!trigger || trigger.from === dismissedTriggerFrom) return null
  // A follow-up is no command, whatever it begins with.
  if (model.editing && ['slash-command', 'tbench-arg'].includes(trigger.kind)) return null
  const items = searchComposerSuggestions(trigger, { ...props, models: offeredModels(props) })
  const index = Math.min(mentionIndex ?? 0, items.length - 1)
  const item = items[index]
  if (!item) return null
  const isMeant = (mentionIndex !== null || isLikely(item, trigger.query)) && completionOf(item) !== trigger.query
  return { trigger, items, index, enterPicks: isMeant && (item.kind !== 'slash' || trigger.atPromptStart) }
}

/** A command has to be named: `/ask` isn't `/plan`, whose description has that word. */
const isLikely = (item: SuggestionItem, query: string) =>
  item.kind === 'slash' ? item.command.includes(query.toLowerCase()) : item.score < LOOSE_MATCH

/** What a command would be when it was picked. Once it is typed in full, Enter has something better to do. */
function completionOf(item: SuggestionItem): string | null {
  switch (item.kind) {
    // Their arguments are suggested next.
    case 'slash':
      return item.command === 'tbench' ? null : item.command
    case 'tbench-subcommand':
      return item.subcommand === 'load' ? null : item.subcommand
    case 'tbench-task':
      return item.slug
    default:
      return null
  }
}
