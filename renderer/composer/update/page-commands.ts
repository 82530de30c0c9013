/*
 * Recognises prompts that the page carries out itself and runs them. The command table decides
 * through `onPage`, and a name without that entry is left to be sent as a prompt.
 */
import { type ComposerModel, type ComposerNext, type ComposerProps, Event } from '../model.ts'
import { isUnavailableModelOption, offeredModels, toChosenModel } from '../models/chosen-model.ts'
import type { ComposerModelOption } from '../models/model-option.ts'
import { type PageCommand, slashCommandTable } from '../suggest/slash-commands.ts'
import { emptyComposer, rewrite } from './rewrite.ts'

export const runsWhenPicked = (command: string): command is PageCommand => onPageOf(command) === 'picked'

/** All others are prompts, which the agent's side understands. */
const isPageCommand = (command: string): command is PageCommand => onPageOf(command) !== undefined

const onPageOf = (name: string) => slashCommandTable.find(({ command }) => command === name)?.onPage

export function readPageCommand(prompt: string): { command: PageCommand; args: string } | null {
  // `/CLEAR now` gives `clear` and `now`, and arguments may span several lines. `/usr/bin` fails,
  // because only white space or the end may follow the letters.
  const [, word = '', args = ''] = /^\/([a-z]+)(?:\s+(.*))?$/is.exec(prompt.trim()) ?? []
  const command = word.toLowerCase()
  return isPageCommand(command) ? { command, args } : null
}

/** Files and references stay for the next prompt. */
export function runPageCommand(
  model: ComposerModel,
  command: PageCommand,
  args: string,
  props: ComposerProps,
): ComposerNext {
  const done = command === 'clear' ? emptyComposer(model) : rewrite(model, { prompt: '' }, { attachmentError: null })
  // A bare `/model` leaves this empty, so no row matches and the command goes out as an event.
  // With a name, the first available model containing it in any of three fields is chosen at once.
  const wanted = command === 'model' && args.toLowerCase()
  const isWanted = ({ id, label, runtimeId = '' }: ComposerModelOption) =>
    wanted && [id, label, runtimeId].some((name) => name.toLowerCase().includes(wanted))
  const chosen = offeredModels(props).find((row) => !isUnavailableModelOption(row) && isWanted(row))
  return [done, chosen ? Event.ChangedModel(toChosenModel(chosen)) : Event.ExecutedSlashCommand({ command, args })]
}
