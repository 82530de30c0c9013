/** `A=1`, `A+=1`, `A[2]=1`. */
export const assignment = /^([A-Za-z_]\w*)(?:\[[^\]]*\])?\+?=(.*)$/s

/** Programs that start another one, with the letters of options that want a value. */
const starters: Readonly<Record<string, string>> = {
  builtin: '',
  busybox: '',
  caffeinate: 't',
  command: '',
  doas: 'uC',
  env: 'uCS',
  exec: 'a',
  ionice: 'cn',
  nice: 'n',
  noglob: '',
  nohup: '',
  parallel: 'j',
  setsid: '',
  shx: '',
  sshpass: 'pfde',
  stdbuf: 'ioe',
  sudo: 'ughpCTrtUDR',
  time: 'fo',
  timeout: 'ks',
  watch: 'n',
  xargs: 'IdELnPsa',
}
/** Their long options that want one as the next word. Numbers are passed over anyway. */
const valuedWords =
  /^--(?:signal|kill-after|user|group|host|prompt|chroot|chdir|unset|input|output|error|class|format|delimiter|arg-file)$/

export const startsAnother = (program: string): boolean => Object.hasOwn(starters, program)

/** Whether one of these letters ends an option: `-t`, `-vt`. Behind an earlier one of them the rest is its value. */
export const wantsValue = (option: string, letters: string): boolean =>
  new RegExp(`^-[^-${letters}]*[${letters}]$`).test(option)

/** Parts the arguments of such a program: its own, and the words of the command that it starts. */
export function partStarter(program: string, args: readonly string[]): readonly [own: string[], started: string[]] {
  let at = 0
  while (at < args.length) {
    const word = args[at]!
    const isOwn = /^-|^[\d.]+[smhd]?$/.test(word) || (program === 'env' && assignment.test(word))
    if (!isOwn) break
    at += wantsValue(word, starters[program]!) || valuedWords.test(word) ? 2 : 1
  }
  return [args.slice(0, at), args.slice(at)]
}

/** They start a tool of the project, or one that they fetch. */
const toolStarters = /^(?:npx|bunx|uvx|(?:npm|pnpm|yarn) exec|(?:pnpm|yarn) dlx|(?:uv|poetry|pipenv) run|bundle exec)$/
/** They give a command the surroundings or the keys of a project. */
const surroundings = /^(?:(?:asdf|chamber|direnv|mise) exec|mise x|(?:doppler|infisical|op) run)$/
const valuedToolOptions = /^(?:-[pcw]|--(?:package|call|with|from))$/

/** The tool of `npx -y vercel@latest --prod` with its arguments, or the line behind `npx -c`. */
export function toolStartedBy(program: string, args: readonly string[]): readonly string[] | string | undefined {
  if (surroundings.test(`${program} ${args[0]}`)) {
    const mark = args.indexOf('--')
    return args.slice(mark > 0 ? mark + 1 : program === 'direnv' ? 2 : 1) // `direnv` wants a folder first
  }
  const isOneWord = toolStarters.test(program)
  if (!isOneWord && !toolStarters.test(`${program} ${args[0]}`)) return
  const words = args.slice(isOneWord ? 0 : 1)
  while (words[0]?.startsWith('-')) {
    const [option = '', value = ''] = words.splice(0, valuedToolOptions.test(words[0]) ? 2 : 1)
    if (option === '-c' || option === '--call') return value
  }
  const [tool, ...others] = words
  return tool && [tool.replace(/(?<=.)@[^/@]*$/, ''), ...others]
}
