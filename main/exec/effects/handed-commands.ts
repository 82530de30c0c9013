import type { JudgedEffect } from './judged-effect.ts'
import { clouds, scriptRunners } from './order-words.ts'
import { type ProgramCall, valuesBehind } from './program-call.ts'
import { wantsValue } from './started-programs.ts'

/** What a program does by a command that it hands on: to a terminal, or with the keys for a cloud. */
export function effectsOfHanded(call: ProgramCall): readonly JudgedEffect[] {
  const letters = terminals.get(call.name)
  const effects =
    letters === undefined
      ? [...withKeys(call), ...withSecrets(call), ...inOptions(call), ...onPhone(call)]
      : inTerminal(call, letters)
  // It may run in another folder or for another account than the person has in mind.
  return effects.map(({ verb, ...judged }) => judged)
}

/** They open terminals. With the letters of options that want a value. */
const terminals: ReadonlyMap<string, string> = new Map([
  ['screen', 'cehprRsStTx'],
  ['tmux', 'cefFlLnpsStxy'],
  ['zellij', 'cdns'],
])
/** What others of their orders get are names and keys. */
const opening = /^(?:new|split|respawn|run)/
/** As it is typed. */
const lineEnd = /(?:\^M|\\(?:n|r|015)|[\n\r])+$/

/** `tmux new-window 'rm a'`, `tmux new -d git push`, `screen -X stuff 'make^M'` */
function inTerminal({ args, name, running, starting }: ProgramCall, letters: string): readonly JudgedEffect[] {
  const words = behindOptions(args, letters)
  const isOpening = opening.test(words[0] ?? '')
  const started = name === 'screen' ? words : isOpening ? behindOptions(words.slice(1), letters) : []
  const texts = args.filter((arg) => /\S\s+\S/.test(arg))
  return [
    ...(started.length > 0 && !texts.includes(started[0]!) ? starting(started) : []),
    // One for an editor can't be read as a command.
    ...texts.flatMap((text) => running(text.replace(lineEnd, ''))).filter(({ effect }) => effect !== 'unclear'),
  ]
}

function behindOptions(args: readonly string[], letters: string): readonly string[] {
  const start = args.findIndex((arg, index) => !arg.startsWith('-') && !wantsValue(args[index - 1] ?? '', letters))
  return start < 0 ? [] : args.slice(start)
}

/** `nix-shell --run 'make deploy'`, `snakemake --cluster 'sbatch -c 4'` */
const inOptions = ({ args, running }: ProgramCall): readonly JudgedEffect[] =>
  valuesBehind(args, /^--(?:cluster|command|exec|run)$/)
    .filter((text) => /\S\s+\S/.test(text))
    .flatMap((text) => running(text))
    .filter(({ effect }) => effect !== 'unclear')

/** There, nobody keeps what whole folders hold: `adb shell rm -r /sdcard/DCIM`. */
function onPhone({ args, name, running }: ProgramCall): readonly JudgedEffect[] {
  const shell = name === 'adb' ? args.indexOf('shell') : -1
  return shell < 0 ? [] : running(args.slice(shell + 1).join(' ')).filter(({ isSweeping }) => isSweeping)
}

/** `sops exec-env keys.yaml 'make deploy'` */
const withSecrets = ({ args, name, running }: ProgramCall): readonly JudgedEffect[] =>
  name === 'sops' && /^exec-(?:env|file)$/.test(args[0] ?? '') ? running(args.at(-1)!) : []

/** `aws-vault exec prod -- terraform destroy`, `conda run -n ml aws s3 rm a`, `direnv exec . fly deploy` */
function withKeys({ args, name, starting }: ProgramCall): readonly JudgedEffect[] {
  if (scriptRunners.has(name)) return []
  const isStarted = (index: number) =>
    !namingOption.test(args[index - 1] ?? '') && behindStarter.test(args.slice(0, index).join('\n'))
  const start = args.findIndex((arg, index) => clouds.has(arg) && isStarted(index))
  return start < 0 ? [] : starting(args.slice(start))
}
/** Between both stand only options, perhaps with their values. `direnv` wants a folder first. */
const behindStarter = /(?:^|\n)(?:--|run|exec(?:\n[./~].*)?)(?:\n-.*(?:\n[^-].*)?)*$/
/** What stands behind them is a name, not a program. */
const namingOption = /^(?:-[^-vqy]|--(?:account|config|context|env\w*|name|prefix|profile|project))$/
