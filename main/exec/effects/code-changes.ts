import type { Argument, CodeCall } from './code-texts.ts'
import { gap } from './code-values.ts'
import { isFilledIn } from './fillings.ts'
import type { JudgedEffect } from './judged-effect.ts'
import type { ProgramCall } from './program-call.ts'

type Deed = 'changing' | 'replacing' | 'deleting' | 'looking'

interface Rule {
  readonly calls: RegExp
  /** What they do to all that they get, or to the first, the second … */
  readonly all?: Deed
  readonly each?: readonly (Deed | undefined)[]
}

const rules: readonly Rule[] = [
  {
    calls:
      /(?:^|\.)(?:rmtree|unlink(?:Sync)?|rmdir(?:Sync)?|rm(?:Sync|_r?f?)?|rimraf(?:Sync|\.sync)?|removedirs|remove_(?:tree|dir|entry)|(?:File|Dir)\.delete)$|(?:^|\b(?:os|Deno|fs|file)\.)remove(?:Sync)?$/,
    all: 'deleting',
  },
  {
    // Those of libraries write tables, pictures and documents.
    calls: /(?:^|\.)(?:to(?:File|_\w+)|write(?:Lines|[._](?!text|bytes)\w+)|(?:gg)?save\w*|imwrite)$/,
    all: 'replacing',
  },
  { calls: /(?:^|\.)(?:move|mv|rename(?:Sync)?|os\.replace)$/, each: ['changing', 'replacing'] },
  { calls: /(?:^|\.)(?:copy\w*|cp(?:Sync|_r)?|dump)$/, each: [undefined, 'replacing'] },
  { calls: /(?:^|\.)(?:sym)?link(?:Sync)?$/, each: ['looking', 'changing'] },
  {
    calls:
      /(?:^|\.)(?:write(?:Text)?File(?:Sync)?|createWriteStream|file_put_contents|(?:File|IO|Bun)\.write|write_(?:text|bytes)|truncate(?:Sync)?)$|^>$/,
    each: ['replacing'],
  },
  {
    calls: /(?:^|\.)(?:appendFile(?:Sync)?|touch|chmod(?:Sync)?|mkdir\w*|makedirs|chdir|make_archive)$/,
    each: ['changing'],
  },
]

const mostChanges = 300

/** What code does to the files and folders that it names. */
export function changesByCode(call: ProgramCall, calls: readonly CodeCall[]): readonly JudgedEffect[] {
  const done = calls.flatMap((each) => changesOf(each))
  const unique = new Map(done.map((each) => [`${each.deed} ${each.file}`, each]))
  return [...unique.values()].slice(0, mostChanges).flatMap(({ deed, file }) => {
    // What code gets from elsewhere it may write anywhere, but not delete.
    if (isFilledIn(file)) return deed === 'deleting' ? [{ effect: 'unclear' }] : []
    const name = file.replaceAll(gap, '*')
    return /^\**$|\n/.test(name) || !call.isPlace(name) ? [] : call[deed](name)
  })
}

interface Change {
  readonly deed: Deed
  readonly file: string
}

function changesOf({ args, name }: CodeCall): readonly Change[] {
  if (/(?:^|\.)(?:\w*open(?:Sync)?|ZipFile)$/.test(name)) return writtenBy(args.map(({ values }) => values.flat()))
  const { all, each = [] } = rules.find(({ calls }) => calls.test(name)) ?? {}
  const unnamed = args.filter((arg) => !arg.name)
  return args.flatMap((arg) => {
    const place = arg.name ? placeOf(arg, each) : unnamed.indexOf(arg)
    const deed = place < 0 ? undefined : (all ?? each[place])
    return deed ? arg.values.flat().map((file) => ({ deed, file })) : []
  })
}

/** `move(src=a, dst=b)`. Any other name of a file means the one that the call changes. */
function placeOf({ isData, name = '' }: Argument, each: readonly (Deed | undefined)[]): number {
  if (isData) return -1
  if (/^src/i.test(name)) return 0
  if (/^(?:dest|dst)/i.test(name)) return 1
  return /path|file|dir|folder|buf/i.test(name) ? Math.max(0, each.findIndex(Boolean)) : -1
}

/** `open(a, 'w')`, `open(F, '>', a)`, `open(F, ">a")`: each of them empties the file, as `'a'` and `>>` don't. */
function writtenBy([place = [], ...others]: readonly (readonly string[])[]): readonly Change[] {
  const sign = others.findIndex((texts) => texts.some((text) => /^\+?>/.test(text)))
  const mode = sign < 0 ? others.flat().find((text) => /^[rbt]*[wax+][+bt]*(?::\w+)?$/.test(text)) : others[sign]![0]!
  if (mode === undefined) return []
  const files = sign < 0 ? place : [mode.replace(/^\+?>+\s*/, ''), ...(others[sign + 1] ?? [])]
  const deed = /^(?:[rbt]*a|\+?>>)/.test(mode) ? 'changing' : 'replacing'
  return files.filter(Boolean).map((file) => ({ deed, file }))
}
