/** What stands behind `/full`, by which a person asks for a model's answer; undefined without it. No model sees it. */
export function promptBehindFullCommand(text: string): string | undefined {
  const command = /^\s*\/full(?:\s+([\s\S]*))?$/i.exec(text)
  return command ? (command[1] ?? '').trim() : undefined
}
