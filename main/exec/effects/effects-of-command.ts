import path from 'node:path'
import {
  type CommandPart,
  commandParts,
  fillings,
  found,
  holdsVariable,
  innerCommands,
  isFilledIn,
  textsOf,
  unknown,
} from './command-parts.ts'
import { namesServerElsewhere, reachesDatabase } from './database-effects.ts'
import { endsByName } from './ended-by-name.ts'
import { type Folder, folderAt, perhapsAt } from './folder.ts'
import { namesFoundBy } from './found-names.ts'
import { type JudgedEffect, writing } from './judged-effect.ts'
import { type Places, placeInBash } from './places.ts'
import { hasOption, operandsOf, type ProgramCall } from './program-call.ts'
import { effectsOfProgram } from './program-effects.ts'
import { effectsOfCode, effectsOfScript, runsCode } from './script-effects.ts'
import { assignment, partStarter, startsAnother, toolStartedBy } from './started-programs.ts'
import { nameIn, partSettings, type Surroundings, withSettings } from './surroundings.ts'

const longestLine = 100_000
const mostWords = 1000
const deepest = 6
/**
 * Commands that are judged once more because of loops, by how far within others the line stands. A loop that needs more
 * counts as one over names that a command has found.
 */
const mostRepeated = [300, 12]
const longestShown = 120

const changesDatabase: JudgedEffect = { effect: 'leaves', reason: 'It may change a database on another computer.' }
const looks: readonly JudgedEffect[] = [{ effect: 'looks' }]
const unclear: readonly JudgedEffect[] = [{ effect: 'unclear' }]

/** What each command of a line does, also behind other programs, within brackets and within words. */
export function effectsOfCommand(line: string, cwd: string, places: Places): readonly JudgedEffect[] {
  const folder = folderAt(cwd, places)
  const start = { folder, before: folderAt(undefined, places), variables: new Map(), isTold: true, isPlain: true }
  const isElsewhere = reachesDatabase(line, (file) => places.settingsIn(folder.pathOf(file) ?? ''))
  return [...new LineJudge(places, start, 0).judge(line), ...(isElsewhere ? [changesDatabase] : [])]
}

const repeating = ['for', 'select', 'while', 'until', 'function', '{']
/** What reads a variable or plainly sets it. Where its name is left besides, something else may set it: `printf -v name`. */
const plainUses = /\$\{?[a-z_]\w*(?!\w|:?=)|(?:^|[;&|(\n])[ \t]*[a-z_]\w*=/gi
/** Of variables that the shell sets by itself. */
const ownNames = /^(?:\d+|_|REPLY|OLDPWD|DIRSTACK|MAPFILE|OPTARG|BASH_\w+)?$/
const declarations = ['export', 'local', 'declare', 'readonly', 'typeset']
/** They work out the value of what they are given as a name, also of commands within: `test -v 'a[$(ls)]'`. */
const namers = ['test', '[', '[[', 'printf', 'read', 'let', 'unset', ...declarations]
const hiddenCommand = /\w\[[^\][]*(?:\$\(|`)/
const definesFunction = /\(\s*\)|\bfunction\b/
/** They print what the shell is to know of them. */
const setUps = /^(?:(?:conda|mamba) shell\.\w+ hook|brew shellenv|pyenv (?:virtualenv-)?init -.*|direnv export \w+)$/
const standardInput = ['-', '/dev/stdin']
const shells = ['sh', 'bash', 'zsh', 'dash', 'ksh', 'fish']
/** Their commands are written in other languages, or run in another system. */
const foreignShells = ['cmd', 'powershell', 'pwsh', 'wsl']
/** Where a system keeps its programs. Elsewhere anything may be called `ls`. */
const systemPrograms = /^(?:\/usr(?:\/local)?|\/opt\/homebrew)?\/s?bin\/[^/]+$/
/** Tools of others lie in the project, too: `node_modules/.bin/wrangler`. */
const installed = /(?:node_modules|venv|vendor)\/(?:.*\/)?\.?bin\//

class LineJudge {
  readonly #places: Places
  readonly #start: Surroundings
  readonly #depth: number
  readonly #scopes = new Map<string, Surroundings>()
  readonly #judged = new Map<CommandPart, readonly JudgedEffect[]>()
  /** Variables that were set on a condition, with that. */
  readonly #doubtful = new Map<string, readonly number[]>()
  readonly #atExit: { readonly line: string; readonly scope: readonly number[] }[] = []
  /** Without plain uses of variables, and with the lines around it. */
  #rest: string
  #parts: readonly CommandPart[] = []
  /** Loops run again, with what the commands behind them have changed, and with each of their values. */
  #round = 0
  #lastRound = 1

  constructor(places: Places, start: Surroundings, depth: number, rest = '') {
    this.#places = places
    this.#start = start
    this.#depth = depth
    this.#rest = rest
  }

  judge(line: string): readonly JudgedEffect[] {
    const parts = line.length > longestLine || this.#depth > deepest ? undefined : commandParts(line)
    if (!parts || countWords(parts) > mostWords) return unclear
    this.#rest += line.replace(plainUses, ' ')
    this.#parts = parts
    this.#judgeAll(parts)
    while (this.#depth < mostRepeated.length && this.#round < this.#lastRound) {
      this.#round++
      this.#judgeAll(this.#repeated)
    }
    const atExit = this.#atExit.flatMap(({ line: last, scope }) => this.#judgeLine(last, this.#surroundings(scope)))
    return [...[...this.#judged.values()].flat(), ...atExit]
  }

  get #repeated(): readonly CommandPart[] {
    const first = this.#parts.findIndex(({ words }) => words.some((word) => repeating.includes(word)))
    return first < 0 ? [] : this.#parts.slice(first)
  }

  #judgeAll(parts: readonly CommandPart[]): void {
    for (const part of parts) {
      const command = part.words.join(' ').replace(fillings, '…').replaceAll(found, '…').slice(0, longestShown)
      const effects = this.#judgePart(part).map((judged) => ({ command, ...judged }))
      this.#judged.set(part, [...(this.#judged.get(part) ?? []), ...effects])
    }
  }

  #surroundings(scope: readonly number[]): Surroundings {
    return this.#scopes.get(scope.join()) ?? (scope.length > 1 ? this.#surroundings(scope.slice(0, -1)) : this.#start)
  }

  /** For the commands behind this one, within the same brackets. */
  #keep({ scope }: CommandPart, changed: Partial<Surroundings>): void {
    this.#scopes.set(scope.join(), { ...this.#surroundings(scope), ...changed })
  }

  /** What was set on a condition may be something else for a command that runs anyway. */
  #leaveBranches(part: CommandPart): void {
    for (const [name, branch] of this.#doubtful) {
      if (branch.every((condition, depth) => part.branch[depth] === condition)) continue
      this.#doubtful.delete(name)
      this.#keep(part, { variables: new Map([...this.#surroundings(part.scope).variables, [name, unknown]]) })
    }
  }

  /** Where the value from before lies in the project, too, it doesn't matter which of them holds. */
  #noteBranch({ branch }: CommandPart, settings: readonly string[], around: Surroundings): void {
    for (const name of settings.map(nameIn)) {
      const before = this.#valueOf(name, around)
      const isHarmless = before !== '' && around.folder.kindOf(before) === 'own'
      if (branch.length > 0 && !isHarmless) this.#doubtful.set(name, branch)
      else this.#doubtful.delete(name)
    }
  }

  #judgePart(part: CommandPart): readonly JudgedEffect[] {
    this.#leaveBranches(part)
    const around = this.#surroundings(part.scope)
    const fillAll = (words: readonly string[]) => words.flatMap((word) => this.#fill(word, around))
    const [settings, command] = partSettings(fillAll(part.words))
    const names = namers.includes(command[0] ?? '') ? command : []
    if ([...settings, ...names].some((word) => hiddenCommand.test(word))) return unclear

    const { folder } = around
    const redirected = [
      ...writing(fillAll(part.writes).flatMap((file) => folder.replacing(file))),
      ...writing(fillAll(part.appends).flatMap((file) => folder.changing(file))),
      ...fillAll(part.reads).flatMap((file) => folder.looking(file)),
    ]
    const given = withSettings(around, settings)
    if (command.length === 0) {
      this.#noteBranch(part, settings, around)
      const isExported = settings.some((setting) => this.#places.variable(nameIn(setting)) !== '')
      this.#keep(part, { variables: given.variables, isPlain: isExported ? given.isPlain : around.isPlain })
      return redirected
    }
    const finding = part.words.flatMap((word) =>
      [...word.matchAll(fillings)].flatMap(([, filled = '']) => this.#partsIn(filled)),
    )
    const exported = declarations.includes(command[0]!) ? command : []
    return [
      ...redirected,
      ...([...settings, ...exported].some(namesServerElsewhere) ? [{ effect: 'leaves' } as const] : []),
      ...(endsByName(part, [part.source, ...finding]) ? [{ effect: 'changesOutside' } as const] : []),
      ...(this.#judgeShellWord(command, given, part) ?? this.#judgeWords(command, given, part)),
    ]
  }

  /** Of commands by which the shell changes something for those that follow. Nothing for programs. */
  #judgeShellWord(
    [name = '', ...args]: readonly string[],
    given: Surroundings,
    part: CommandPart,
  ): readonly JudgedEffect[] | undefined {
    const around = this.#surroundings(part.scope)
    const setAll = (names: readonly string[], value: string) =>
      this.#keep(part, { variables: new Map([...given.variables, ...names.map((each) => [each, value] as const)]) })
    switch (name) {
      case 'trap': {
        const [line = ''] = operandsOf(args)
        if (args.length > 1 && line !== '-') this.#atExit.push({ line, scope: part.scope })
        return []
      }
      case 'for':
      case 'select':
        setAll(args.slice(0, 1), this.#valueInRound(this.#namesIn(part) ?? args.slice(2), around))
        return []
      case 'read':
        setAll(operandsOf(args), this.#isHarmless(part.source) ? (onlyOf(namesFoundBy(part.source)) ?? found) : unknown)
        return []
      case 'cd':
      case 'pushd':
      case 'popd': {
        const [place] = operandsOf(args.filter((arg) => arg !== '-'))
        const isBack = args.includes('-') || name === 'popd' || (name === 'pushd' && !place)
        const folder = isBack ? around.before : this.#folderBehind(part, place ?? this.#places.home, around)
        this.#keep(part, { folder, before: around.folder })
        return []
      }
      case 'eval':
      case '.':
      case 'source':
        if (name === 'eval' && !this.#setsUpShell(part)) return
        this.#keep(part, { variables: new Map(), isTold: false })
        return name === 'eval' ? around.folder.changing() : undefined
    }
    if (!declarations.includes(name)) return
    // Elsewhere it fails.
    if (name === 'local' && !definesFunction.test(this.#rest)) return []
    const { isPlain, variables } = withSettings(
      given,
      args.filter((arg) => assignment.test(arg)),
    )
    const isHidden = args.some((arg) => isFilledIn(arg) && !assignment.test(arg))
    this.#keep(part, isHidden ? { variables: new Map(), isTold: false, isPlain: false } : { variables, isPlain })
    const isShown = args.length === 0 || args.includes('-p')
    return isShown ? this.#judgeWords(['printenv', ...operandsOf(args)], around) : []
  }

  /** `eval "$(conda shell.bash hook)"`, if that is the program. */
  #setsUpShell({ words }: CommandPart): boolean {
    const [, filled = ''] = (words.length === 2 && new RegExp(`^${fillings.source}$`).exec(words[1]!)) || []
    const parts = this.#partsIn(filled) ?? []
    return parts.length === 1 && setUps.test(parts[0]!.words.join(' ')) && !definesFunction.test(this.#rest)
  }

  /** Of `for a in $(find . -name '*.md')`: nothing runs there if nothing is found. */
  #namesIn({ words }: CommandPart): readonly string[] | undefined {
    const [, filled = ''] = (words.length === 4 && [...words[3]!.matchAll(fillings)][0]) || []
    const parts = this.#partsIn(filled) ?? []
    return parts.length > 0 && parts.every((part) => this.#isHarmless(part)) ? namesFoundBy(parts.at(-1)) : undefined
  }

  /** First the one that leads farthest away, then each of them. */
  #valueInRound(values: readonly string[], { folder }: Surroundings): string {
    const farthest = values.find((value) => folder.kindOf(value) !== 'own')
    const areAllTried = values.length <= 1 || values.length * this.#repeated.length <= (mostRepeated[this.#depth] ?? 0)
    if (areAllTried) this.#lastRound = Math.max(this.#lastRound, values.length)
    const others = areAllTried ? values[this.#round % values.length] : found
    return (this.#round === 0 ? farthest : undefined) ?? others ?? unknown
  }

  /** Where `cd` leads, or leaves the commands behind it. */
  #folderBehind(part: CommandPart, place: string, around: Surroundings): Folder {
    const folder = this.#folderAt(place, around)
    if (!this.#places.isHere) return folder
    // Nothing may have been printed: then it leads home.
    if (place === found) return perhapsAt(folderAt(this.#places.home, this.#places), folder, this.#places)
    const index = this.#parts.indexOf(part)
    const isCondition = (this.#parts[index + 1]?.branch.length ?? 0) > part.branch.length
    const isThere = folder.path === undefined || this.#places.filesNamed(`${folder.path}/.`)?.length !== 0
    // By a command before it, such as `git clone`.
    const name = new RegExp(String.raw`(?<![\w-])${RegExp.escape(path.basename(place))}(?![\w-])`)
    const isMade = this.#parts.slice(0, index).some((each) => textsOf(each).some((text) => name.test(text)))
    return isCondition || isThere || isMade ? folder : perhapsAt(around.folder, folder, this.#places)
  }

  #judgeWords(
    words: readonly string[],
    around: Surroundings,
    part?: CommandPart,
    isOfProject = false,
  ): readonly JudgedEffect[] {
    const [program = '', ...args] = words
    if (isFilledIn(program) || (program !== '[[' && /[*?{]|\[./.test(program))) return unclear
    const file = placeInBash(program, this.#places)
    const name = path.posix
      .basename(file)
      .toLowerCase()
      .replace(/\.exe$/, '')
    const { folder } = around
    if (foreignShells.includes(name)) return unclear
    if (file.includes('/') && !systemPrograms.test(file)) {
      const own = [...folder.changing(), ...effectsOfScript(name, args)]
      const isScript = folder.kindOf(file) === 'own' && !installed.test(file)
      return [...own, ...this.#judgeWords([name, ...args], around, part, isScript)]
    }
    if (name === 'eval') return this.#judgeLine(args.join(' '), around)
    if (name === 'alias' || name === 'trap') return args.length > 0 ? unclear : []
    if (name === '.' || name === 'source' || shells.includes(name)) return this.#judgeShell(args, around, part)
    if (startsAnother(name)) return this.#judgeStarter(name, args, around, part)
    if (runsCode(name) && isCodeHidden(args, part)) return unclear
    const call = { ...this.#callOf(name, args, around, part), isOfProject }
    return [
      ...(runsCode(name) ? effectsOfCode(call) : []),
      ...(this.#tellsSecret(name, part) ? [{ effect: 'private' } as const] : []),
      ...folder.takingKeys(name, args),
      ...effectsOfProgram(call),
      ...this.#judgeTool(name, args, around),
    ]
  }

  /** What `npx vercel@latest --prod` does beyond looking for the tool. */
  #judgeTool(name: string, args: readonly string[], around: Surroundings): readonly JudgedEffect[] {
    const tool = toolStartedBy(name, args)
    if (!tool) return []
    if (typeof tool === 'string') return this.#judgeLine(tool, around)
    return this.#depth > deepest ? unclear : this.#inner(around).#judgeWords(tool, around)
  }

  /** A script hides what it does, a line of commands doesn't. */
  #judgeShell(args: readonly string[], around: Surroundings, part?: CommandPart): readonly JudgedEffect[] {
    const command = args.findIndex((arg) => /^-\w*c$/.test(arg))
    if (command >= 0) {
      const line = args.slice(command + 1).find((arg) => !arg.startsWith('-'))
      return line === undefined ? unclear : this.#judgeLine(line, around)
    }
    const [script] = hasOption(args, 's') ? [] : operandsOf(args).filter((arg) => !standardInput.includes(arg))
    if (script?.includes(unknown) || script === innerCommands) return unclear
    if (script !== undefined) return [...around.folder.changing(), ...effectsOfScript(script, args)]
    if (part?.input !== undefined) return this.#judgeLine(part.input, around)
    return part?.source || part?.reads.length ? unclear : around.folder.changing()
  }

  #judgeStarter(
    name: string,
    args: readonly string[],
    around: Surroundings,
    part?: CommandPart,
  ): readonly JudgedEffect[] {
    const [own, started] = partStarter(name, args)
    if (name === 'env') {
      if (own.some((arg) => /^(?:-\w*[SC]|--split|--chdir)/.test(arg))) return unclear
      if (started.length === 0) return this.#judgeWords(['printenv'], around)
    }
    if (name === 'command' && args.some((arg) => /^-[vV]$/.test(arg))) return looks
    const isElevated = name === 'sudo' || name === 'doas'
    const effects: readonly JudgedEffect[] = [
      ...(isElevated ? [{ effect: 'changesOutside' } as const] : []),
      ...around.folder.takingKeys(name, own),
      ...(name === 'time' && hasOption(own, 'o', 'output') ? around.folder.changing() : []),
    ]
    // `parallel 'gzip {}' ::: a b`
    if (name === 'parallel' && /\s/.test(started[0] ?? '')) return this.#judgeLine(started.join(' '), around)
    const isPlain = around.isPlain && !isElevated && !(name === 'env' && own.length > 0)
    if (name !== 'xargs') {
      const does =
        started.length > 0 ? this.#judgeWords(started, { ...around, isPlain }, part) : around.folder.changing()
      return [...effects, ...does]
    }
    // What it adds to the command are names that other commands have found.
    const names = this.#isHarmless(part?.source) ? (namesFoundBy(part?.source) ?? [found]) : [unknown]
    return [...effects, ...(started.length > 0 ? this.#judgeWords([...started, ...names], around) : looks)]
  }

  #judgeLine(line: string, around: Surroundings): readonly JudgedEffect[] {
    return this.#inner(around).judge(line)
  }

  #inner(around: Surroundings): LineJudge {
    return new LineJudge(this.#places, around, this.#depth + 1, this.#rest)
  }

  #callOf(name: string, args: readonly string[], around: Surroundings, part?: CommandPart): ProgramCall {
    // `cat <<END | psql shop`
    const input = part?.source?.words.join() === 'cat' ? part.source.input : part?.input
    return {
      ...around.folder,
      name,
      args,
      isOfProject: false,
      ...(input !== undefined && { input }),
      isPlain: around.isPlain && around.folder.kindOf('.') === 'own',
      secretVariables: this.#secretVariables(around),
      serversInFiles: () => this.#serversInFiles(part, around),
      inFolder: (place, others) =>
        this.#judgeWords([name, ...others], { ...around, folder: this.#folderAt(place, around) }),
      starting: (words) => this.#judgeWords(words, around, part),
      running: (line) => this.#judgeLine(line, around),
    }
  }

  /** `source .env && psql "$DATABASE_URL"`. */
  #serversInFiles(part: CommandPart | undefined, { folder }: Surroundings): readonly string[] {
    const files = this.#parts.flatMap(textsOf).filter((text) => /\.env[\w.-]*$/.test(text))
    const settings = files.flatMap((file) => Object.entries(this.#places.settingsIn(folder.pathOf(file) ?? '')))
    return settings.flatMap(([name, value = '']) =>
      part?.words.some((word) => holdsVariable(word, name)) ? value : [],
    )
  }

  #folderAt(place: string, { folder }: Surroundings): Folder {
    return folderAt(folder.pathOf(place), this.#places)
  }

  #secretVariables({ variables }: Surroundings): readonly string[] {
    return this.#places.secretVariables.filter((name) => !variables.has(name))
  }

  /** `echo $TOKEN`. */
  #tellsSecret(program: string, part?: CommandPart): boolean {
    if (!part || (program !== 'echo' && program !== 'printf')) return false
    const secrets = this.#secretVariables(this.#surroundings(part.scope))
    return secrets.some((name) => part.words.some((word) => holdsVariable(word, name)))
  }

  /** Puts in what is known. A variable that stands alone can make several words. */
  #fill(word: string, around: Surroundings): readonly string[] {
    const filled = word.replace(fillings, (_, name: string) => {
      const inner = this.#partsIn(name)
      if (inner) return this.#outputOf(inner)
      const [, variable = '', sign, more = ''] = /^(\w*)(?:([%-])(.*))?$/.exec(name) ?? []
      const value = this.#valueOf(variable, around)
      // What the line sets may be set only in some cases.
      if (sign === '-') return around.variables.has(variable) && value !== more ? unknown : value || more
      return more && value.endsWith(more) ? value.slice(0, -more.length) : value
    })
    const isVariable = word !== filled && word.replace(fillings, '') === ''
    return isVariable ? filled.split(/\s+/).filter(Boolean) : [filled]
  }

  #partsIn(filled: string): readonly CommandPart[] | undefined {
    const [first, end] = filled.split(':').map(Number)
    return end === undefined ? undefined : this.#parts.slice(first, end)
  }

  #valueOf(name: string, { folder, isTold, variables }: Surroundings): string {
    if (name === 'HOME') return this.#places.home
    if (name === 'PWD') return folder.path ?? unknown
    if (ownNames.test(name)) return unknown
    const value = variables.get(name)
    if (value !== undefined) return value
    // Whoever hands on a key hands on what nobody should see.
    const isSecret = this.#places.secretVariables.includes(name)
    if (isSecret || !isTold || this.#rest.includes(name)) return unknown
    return this.#places.variable(name) ?? unknown
  }

  #outputOf(parts: readonly CommandPart[]): string {
    const [only] = parts.length === 1 ? parts : []
    if (only?.words.join() === 'pwd') return this.#surroundings(only.scope).folder.path ?? unknown
    if (only && isTemporary(only)) return '/tmp/mktemp'
    if (only && tellsSystem(only)) return 'system'
    return parts.every((part) => this.#isHarmless(part)) ? found : unknown
  }

  /** What it prints can hardly name a place outside. */
  #isHarmless(part: CommandPart | undefined): boolean {
    if (!part) return false
    const around = this.#surroundings(part.scope)
    const { folder } = around
    const isClean = this.#judged.get(part)?.every(({ effect }) => effect === 'looks' || effect === 'changes') ?? false
    const strays = part.words.slice(1).some((word) => /^[~/]|\.\./.test(word) && folder.kindOf(word) !== 'own')
    return isClean && !strays && !this.#namesParent(part, around) && (!part.source || this.#isHarmless(part.source))
  }

  /** `dirname $PWD` names a folder that the command itself doesn't touch. */
  #namesParent({ words: [program, ...args] }: CommandPart, around: Surroundings): boolean {
    const named = program === 'dirname' ? args.flatMap((arg) => this.#fill(arg, around)) : []
    return named.some((file) => !isFilledIn(file) && around.folder.kindOf(path.posix.dirname(file)) !== 'own')
  }
}

const onlyOf = <Value>(values: readonly Value[] = []) => (values.length === 1 ? values[0] : undefined)

const countWords = (parts: readonly CommandPart[]): number => parts.reduce((sum, part) => sum + textsOf(part).length, 0)

/** It comes from other commands, not from the line or a file. */
function isCodeHidden(args: readonly string[], part?: CommandPart): boolean {
  const [script = '-'] = operandsOf(args)
  const isFed = Boolean(part?.source || part?.reads.includes(innerCommands))
  return script === innerCommands || (isFed && standardInput.includes(script))
}

/** It prints the name of a new file or folder for temporary things, unless an argument says where. */
const isTemporary = ({ words: [name, ...args] }: CommandPart) =>
  name === 'mktemp' && args.every((arg) => /^-(?!p|-tmpdir=)/.test(arg))

/** It prints a word or two about the computer, as for the address of a download. */
const tellsSystem = ({ words: [name = '', ...args] }: CommandPart) =>
  /^(?:uname|arch|nproc|date)$/.test(name) && !args.some(isFilledIn)
