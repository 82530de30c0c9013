import { noteForModel } from '#shared/text/prompt-context.ts'

/** The prompt as the model reads it, below what it is to know besides. */
export const promptWithNotes = (prompt: string, notes: readonly string[] = []): string =>
  [...notes, ...notesOnCommand(prompt)].map(noteForModel).concat(prompt).join('\n\n')

/** What the menu behind "/" promises of commands that are prompts. Their names alone tell a model little. */
const commandNotes: Readonly<Record<string, string>> = {
  plan: 'The user wants a step-by-step plan before anything changes. Look at whatever you need for it, but change nothing: no files, and no commands that change something. Give the plan, ask whether you should go on with it, and end your turn. Begin only after their yes.',
  remember:
    'This is a standing instruction. Keep it with memory_remember, in the scope that the user names, and say that you did.',
}

function notesOnCommand(prompt: string): string[] {
  const name = /^\/(\w+)\s+\S/.exec(prompt)?.[1]?.toLowerCase() ?? ''
  return Object.hasOwn(commandNotes, name) ? [commandNotes[name]!] : []
}
