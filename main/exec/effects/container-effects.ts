import path from 'node:path'
import { databasePrograms } from './database-effects.ts'
import { effectsOfHanded } from './handed-commands.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { type ProgramCall, valuesOf } from './program-call.ts'

export const containerPrograms = ['docker', 'docker-compose', 'podman', 'nerdctl']
const startedInContainers = [...databasePrograms, 'sh', 'bash', 'rm', 'find']

/** What happens in a container ends with it, but for what a database there holds, and for folders of this computer. */
export function containerEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, changing, looking, starting } = call
  const elsewhere = composedElsewhere(call)
  if (elsewhere) return elsewhere
  const [option = '', server = ''] = /=/.test(args[0] ?? '') ? args[0]!.split('=') : args
  if (/^(?:-[cH]|--context|--host)$/.test(option) && !/^(?:default$|unix:)/.test(server)) return [{ effect: 'leaves' }]
  const mounts = mountsOf(args)
  const started = args.findIndex((arg, index) => index > 1 && startedInContainers.includes(arg))
  const words = started < 0 ? [] : args.slice(started).map((word) => asHere(word, mounts))
  const losses = (started < 0 ? [] : starting(words)).filter(
    ({ effect, isInDatabase }) => isInDatabase || effect === 'loses' || (effect === 'deletes' && mounts.length > 0),
  )
  return [
    ...losses,
    // Behind `docker run` it may be a container that is called like a cloud.
    ...(isComposing(call) && args.includes('run') ? effectsOfHanded(call) : []),
    ...mounts.flatMap(({ isReadOnly, source }) => (isReadOnly ? looking(source) : changing(source))),
    ...(args.includes('--privileged') ? [{ effect: 'changesOutside' } as const] : []),
  ]
}

const isComposing = ({ args, name }: Pick<ProgramCall, 'args' | 'name'>) =>
  args[0] === 'compose' || name === 'docker-compose'

/** `docker compose -f ../shop/compose.yml up` does the same as behind `cd ../shop`. */
function composedElsewhere({ args, inFolder, name }: ProgramCall): readonly JudgedEffect[] | undefined {
  const first = args[0] === 'compose' ? 1 : 0
  const [option = '', place = '', ...others] = args.slice(first)
  if (!isComposing({ args, name }) || !/^(?:-f|--file|--project-directory)$/.test(option)) return
  const folder = option === '--project-directory' ? place : path.posix.dirname(place)
  return inFolder(folder, [...args.slice(0, first), ...others])
}

/** A folder or file of this computer, and where a container finds it. */
interface Mount {
  readonly source: string
  readonly target: string
  readonly isReadOnly: boolean
}

const mountsOf = (args: readonly string[]): readonly Mount[] =>
  valuesOf(args, '-v', '--volume', '--mount').flatMap((mount) => {
    // On Windows a folder may begin with a drive, as in `C:/Work:/app`.
    const [, first = mount, second = ''] = /^([a-z]:[\\/][^:]*|[^:]*):([^:]*)/i.exec(mount) ?? []
    const source = /(?:^|,)(?:source|src)=([^,]*)/.exec(mount)?.[1] ?? first
    const target = /(?:^|,)(?:target|destination|dst)=([^,]*)/.exec(mount)?.[1] ?? second
    // Names without a path are volumes of its own.
    return /[/\\~.]/.test(source) ? { source, target, isReadOnly: /[:,](?:ro|readonly)\b/.test(mount) } : []
  })

/** `rm -r /app/a` deletes `./a` if that folder is there as `/app`. */
const asHere = (word: string, mounts: readonly Mount[]) =>
  mounts.reduce((text, { source, target }) => (target.length > 1 ? text.replaceAll(target, () => source) : text), word)
