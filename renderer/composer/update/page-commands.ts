import { type ComposerModel, type ComposerNext, type ComposerProps, Event, type PageCommand } from '../model.ts'
import { isUnavailableModelOption, offeredModels, toChosenModel } from '../models/chosen-model.ts'
import type { ComposerModelOption } from '../models/model-option.ts'
import { emptyComposer, rewrite } from './rewrite.ts'

/** Commands that the program carries out itself. All others are prompts, which the agent's side understands. */
const pageCommands: readonly string[] = ['clear', 'compact', 'side', 'btw', 'settings', 'model'] satisfies PageCommand[]

/** They say enough without more words, so that they run when they are picked. */
export const runsWhenPicked = (command: string): command is PageCommand =>
  ['clear', 'compact', 'settings', 'model'].includes(command)

const isPageCommand = (command: string): command is PageCommand => pageCommands.includes(command)

export function readPageCommand(prompt: string): { command: PageCommand; args: string } | null {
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
  const wanted = command === 'model' && args.toLowerCase()
  const isWanted = ({ id, label, runtimeId = '' }: ComposerModelOption) =>
    wanted && [id, label, runtimeId].some((name) => name.toLowerCase().includes(wanted))
  const chosen = offeredModels(props).find((row) => !isUnavailableModelOption(row) && isWanted(row))
  return [
    done,
    Event.ChangedDraft({ prompt: '' }),
    chosen ? Event.ChangedModel(toChosenModel(chosen)) : Event.ExecutedSlashCommand({ command, args }),
  ]
}
