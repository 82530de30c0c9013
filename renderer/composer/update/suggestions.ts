/*
 * Answers the keys and clicks that choose a suggestion or step through earlier prompts. The
 * popover isn't stored: each handler that needs it has `openPopover` work it out anew from the
 * model and the props, and the model holds only the highlighted index. A pick then either rewrites
 * the prompt, runs a page command, or adds a chip and has the editor insert the mention. Steps
 * through the history go to `stepPromptHistory`, and the handler here decides which chips survive
 * the step.
 */
import { set } from '#platform/page/index.ts'
import type { ContextChip } from '#shared/contracts/composer-payload.ts'
import { joinById } from '../../session/drafts.ts'
import { InsertInlineChip } from '../editor/chip-commands.ts'
import { mentionOf } from '../editor/mention.ts'
import {
  type ComposerHandlers,
  type ComposerModel,
  type ComposerNext,
  type ComposerProps,
  Event,
  editorTestId,
  type SuggestionMessages,
} from '../model.ts'
import type { SuggestionItem } from '../suggest/types.ts'
import { ghostSuggestion } from './ghost-suggestion.ts'
import { runPageCommand, runsWhenPicked } from './page-commands.ts'
import { openPopover, type Popover } from './popover.ts'
import { rewrite } from './rewrite.ts'
import { stepPromptHistory } from './step-history.ts'

/** What the composer offers instead of typing: suggestions for a word or for an empty prompt, and earlier prompts. */
export const suggestionHandlers: ComposerHandlers<SuggestionMessages> = {
  MovedMentionHighlight: (model, { delta }, props) => {
    const { index, items } = openPopover(model, props) ?? { index: 0, items: [] }
    // The length is added so that a step up from the first entry wraps round: with 5 items, index
    // 0 and delta −1 give (0 − 1 + 5) % 5 = 4. With no items the remainder would be NaN, hence the
    // check.
    return items.length > 0 ? set(model, { mentionIndex: (index + delta + items.length) % items.length }) : model
  },
  PickedMentionIndex: (model, { index }, props) => {
    const popover = openPopover(model, props)
    // Without an index the highlighted item is taken. An index outside the list finds no item and
    // leaves the model as it is.
    const item = popover?.items[index ?? popover.index]
    return popover && item ? pick(model, item, popover, props) : model
  },

  AcceptedPromptSuggestion: (model, _, props) => {
    const prompt = ghostSuggestion(model, props)?.text
    return prompt ? rewrite(model, { prompt }, { suggestionIndex: 0 }) : model
  },
  CycledPromptSuggestion: (model) => set(model, { suggestionIndex: model.suggestionIndex + 1 }),

  SteppedHistory: (model, { direction }, { promptHistory = [], earlierHistory = '' }) => {
    const step = stepPromptHistory(direction, promptHistory, model.historyPosition, model.prompt)
    if (!step) {
      // No step can mean that the listed prompts are used up or that a draft is in the way. Only
      // the first may ask for older prompts, and `isWalking` tells the two apart. Any other failed
      // step ends the wait for them.
      const goesOn = direction === 'backward' && earlierHistory !== '' && isWalking(model)
      return goesOn
        ? [set(model, { awaitedHistory: earlierHistory }), Event.RequestedEarlierHistory()]
        : set(model, { awaitedHistory: '' })
    }
    const { prompt, position } = step
    // What the person attached stays. What an earlier prompt had comes and goes with it.
    const recalled = promptHistory.flatMap(({ chips }) => chips)
    // `includes` compares objects, not ids: a chip counts as recalled only if it is the very
    // object from the history list.
    const attached = model.chips.filter((chip) => !recalled.includes(chip))
    // `rewrite` resets the history position, so the new one must be among the last argument's
    // fields, which are applied after that reset.
    return rewrite(
      model,
      { prompt, chips: joinById(attached, step.chips) },
      { historyPosition: position, mentionDismissedForPrompt: prompt },
    )
  },
}

/** The arrows lead from prompt to prompt only while that overwrites nothing. */
export const isWalking = ({ historyPosition, prompt }: ComposerModel): boolean =>
  historyPosition?.recalled === prompt || prompt.trim() === ''

function pick(model: ComposerModel, item: SuggestionItem, { trigger }: Popover, props: ComposerProps): ComposerNext {
  // Only the text left of the trigger is kept. If the trigger starts at 4 in `fix /pl`, picking
  // `plan` gives `/plan fix`, since a command has to stand first.
  const before = model.prompt.slice(0, trigger.from)
  /** `isDone`: nothing more is suggested for the text as it then is. */
  const write = (prompt: string, isDone: boolean) =>
    rewrite(model, { prompt }, { mentionDismissedForPrompt: isDone ? prompt : null })
  switch (item.kind) {
    case 'tbench-task':
      return write(before + item.slug, true)
    case 'tbench-subcommand':
      // `load` takes a further word, so suggestions stay possible after it; the other subcommands
      // are complete.
      return item.subcommand === 'load' ? write(`${before}load `, false) : write(before + item.subcommand, true)
    case 'delegate':
      return write(`${before}${item.mention} `, true)
    case 'slash': {
      const { command } = item
      const others = before.trim()
      if (!others && runsWhenPicked(command)) return runPageCommand(model, command, '', props)
      if (command === 'delegate') return write(`/delegate ${props.externalDelegates?.[0]?.slashCommand} `, true)
      // `tbench` is left open for suggestions because its subcommand comes next.
      return write(`/${command} ${others}`, command !== 'tbench')
    }
    default: {
      const chip = chipFromSuggestion(item)
      const mention = mentionOf(chip)
      const place = { editor: editorTestId(props), from: trigger.from, to: trigger.to }
      // The prompt isn't touched here. `set` leaves `promptSyncVersion` alone, since the editor is
      // asked to replace the range itself.
      return [
        set(model, { chips: joinById(model.chips, [chip]), mentionIndex: null }),
        mention && InsertInlineChip({ ...place, chip: mention }),
      ]
    }
  }
}

/**
 * The kinds that become chips. A new kind of suggestion that has neither a case in `pick` nor a
 * place here fails the type check at the call of `chipFromSuggestion`.
 */
type Mention = Extract<SuggestionItem, { kind: 'file' | 'pr' | 'thread' | 'session' | 'model' }>

function chipFromSuggestion(item: Mention): ContextChip {
  const { id, label, detail } = item
  const chip = { id, label, detail }
  switch (item.kind) {
    case 'file':
      return { ...chip, kind: item.kind, refId: item.path }
    case 'model':
      return { ...chip, kind: item.kind, refId: item.modelId }
    case 'pr': {
      const { prNumber, repoSlug, status, url } = item.pr
      return { ...chip, kind: item.kind, refId: String(prNumber), meta: { repoSlug, status, ...(url && { url }) } }
    }
    default:
      return { ...chip, kind: item.kind, refId: item.refId }
  }
}
