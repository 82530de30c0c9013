const file = { filePath: 'path', file_path: 'path' }

const shell = { cmd: 'command', cwd: 'workdir' }

/** Other names that models use for the arguments of the built-in tools. */
const aliases: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  read: file,
  write: file,
  edit: { ...file, old_string: 'oldString', new_string: 'newString', replace_all: 'replaceAll' },
  patch: { patch: 'patchText' },
  glob: file,
  grep: file,
  shell,
  // The name that models know it by. Plugins turn it into the tool.
  bash: shell,
}

/** Models also call the built-in tools as they were called elsewhere: `Read`, `Bash`. */
export function foldToolName(tool: string): string {
  const name = tool.toLowerCase()
  return Object.hasOwn(aliases, name) ? name : tool
}

/**
 * Gives every argument its one name, so that whoever checks a call sees the same path as the tool. The proper name wins
 * over its aliases.
 */
export function foldArguments(tool: string, input: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const folded = { ...input }
  for (const [alias, name] of Object.entries(aliases[foldToolName(tool)] ?? {})) {
    if (!Object.hasOwn(folded, alias)) continue
    folded[name] ??= folded[alias]
    delete folded[alias]
  }
  return folded
}
