import path from 'node:path'
import { isInside } from '../workspace/paths.ts'
import { isCodeHidden, standardInput } from './command-input.ts'
import { type CommandPart, commandParts, defining, textsOf } from './command-parts.ts'
import { namesServerElsewhere, reachesDatabase } from './database-effects.ts'
import { endsByName } from './ended-by-name.ts'
import { commandsFedBy } from './fed-commands.ts'
import {
  eitherFound,
  filling,
  fillings,
  found,
  holdsVariable,
  isFilledIn,
  isFound,
  namesAmong,
  quoted,
  unknown,
  withFoundAs,
} from './fillings.ts'
import { type Folder, folderAt, folderBehind, perhapsAt } from './folder.ts'
import { type JudgedEffect, withMoved, writing } from './judged-effect.ts'
import { isPattern } from './key-places.ts'
import { LineValues, tellsSystem } from './line-values.ts'
import { LoopRounds, repeatedOf } from './loop-rounds.ts'
import { type Places, placeInBash, remembered } from './places.ts'
import { hasOption, operandsOf, type ProgramCall } from './program-call.ts'
import { effectsOfProgram } from './program-effects.ts'
import { effectsOfCode, effectsOfScript, runsCode } from './script-effects.ts'
import { assignment, partStarter, startsAnother, toolStartedBy } from './started-programs.ts'
import { nameIn, partSettings, Scopes, type Surroundings, withSettings } from './surroundings.ts'
import { innerCommands } from './word-texts.ts'

const longestLine = 100_000
const deepest = 6
const longestShown = 120
/** Of a line with all that it hands to others. Functions that call each other could take for ever. */
const mostJudged = 3000

const changesDatabase: JudgedEffect = { effect: 'leaves', reason: 'It may change a database on another computer.' }
const looks: readonly JudgedEffect[] = [{ effect: 'looks' }]
const unclear: readonly JudgedEffect[] = [{ effect: 'unclear' }]
const misleading: JudgedEffect = { effect: 'looks', isMisleading: true }

/** What each command of a line does, also behind other programs, within brackets and within words. */
export function effectsOfCommand(line: string, cwd: string, around: Places): readonly JudgedEffect[] {
  // The same signs would stand for what the shell fills in.
  if (isFilledIn(line)) return unclear
  const places = remembered(around)
  const folder = folderAt(cwd, places)
  const unset = { variables: new Map(), exported: new Set<string>(), functions: new Map(), isTold: true, isPlain: true }
  const start = { folder, before: folderAt(undefined, places), ...unset }
  const isElsewhere = reachesDatabase(line, (file) => places.settingsIn(folder.pathOf(file) ?? ''))
  const judged = new LineJudge(places, start, 0).judge(line)
  const effects = withMoved(/dotglob|globdots/i.test(line) ? judged.map(withHidden) : judged)
  const isReadByName = ({ namesKeys }: JudgedEffect) => namesKeys && handsOn.test(line)
  return [
    ...effects.map((judged) => (isReadByName(judged) ? { ...judged, effect: 'private' as const } : judged)),
    ...(isElsewhere ? [changesDatabase] : []),
  ]
}

/** Behind `shopt -s dotglob` a star also stands for `.git`. */
const withHidden = (judged: JudgedEffect): JudgedEffect => {
  const hidden = judged.endangers?.flatMap((name) => (name.endsWith('/*') ? `${name.slice(0, -1)}.*` : []))
  return hidden?.length ? { ...judged, endangers: [...judged.endangers!, ...hidden] } : judged
}

/** Another command may open what one has named: `cat $(ls ~/.ssh/*)`, `ls ~/.ssh/* | xargs cat`. */
const handsOn =
  /`|\$(?!HOME\b|\{HOME\}|\?)|<\(|\bxargs\b|(?<!\|)\|(?!\||\s*(?:cat|cut|grep|head|less|tail|wc)\b)|>(?!&|\s*\/dev\/null\b)/

/** What reads a variable, counts or plainly sets it. Where its name is left besides, something else may set it: `printf -v name`. */
const plainUses =
  /\$\{?[a-z_]\w*(?!\w|:?=)|(?:^|[;&|(\n]|\b(?:then|else|do|export)\b)[ \t]*[a-z_]\w*=|\(\([\w\s%*+/-]*\)\)/gi
const declarations = ['export', 'local', 'declare', 'readonly', 'typeset']
/** They work out the value of what they are given as a name, also of commands within: `test -v 'a[$(ls)]'`. */
const namers = ['test', '[', '[[', 'printf', 'read', 'let', 'unset', ...declarations]
const hiddenCommand = /\w\[[^\][]*(?:\$\(|`)/
const onlyFilling = new RegExp(`^${fillings.source}$`)
/** Of `command cd src`. With an option it may only tell what the name stands for. */
const withoutStarter = (words: readonly string[]): readonly string[] =>
  /^(?:builtin|command)$/.test(words[0] ?? '') && !words[1]?.startsWith('-') ? withoutStarter(words.slice(1)) : words
const moving = /^(?:cd|pushd)$/
const definesFunction = /\(\s*\)|\bfunction\b/
/** They print what the shell is to know of them. */
const setUps = /^(?:(?:conda|mamba) shell\.\w+ hook|brew shellenv|pyenv (?:virtualenv-)?init -.*|direnv export \w+)$/
const shells = ['sh', 'bash', 'zsh', 'dash', 'ksh', 'fish']
/** Their commands are written in other languages, or run in another system. */
const foreignShells = ['cmd', 'powershell', 'pwsh', 'wsl']
/** Where a system keeps its programs. Elsewhere anything may be called `ls`. */
const systemPrograms = /^(?:\/usr(?:\/local)?|\/opt\/homebrew)?\/s?bin\/[^/]+$/
/** Tools of others lie in the project, too: `node_modules/.bin/wrangler`. */
const installed = /(?:node_modules|venv|vendor)\/(?:.*\/)?\.?bin\//

/**
 * Goes through the commands of a line in their order, and runs none. What one of them changes for those behind it, such as the
 * folder, a variable or a function, is kept in `Scopes`, so `cd ~; rm a` and `D=~; rm "$D/a"` come to the same. What only the
 * shell will know may be anything. A line within this one, as in `sh -c 'rm a'`, gets a judge of its own, which begins with
 * what holds there.
 */
class LineJudge {
  readonly #places: Places
  readonly #depth: number
  readonly #scopes: Scopes
  readonly #judged = new Map<CommandPart, readonly JudgedEffect[]>()
  readonly #values: LineValues
  readonly #atExit: { readonly line: string; readonly scope: readonly number[] }[] = []
  /** Without plain uses of variables, and with the lines around it. */
  #rest: string
  #parts: readonly CommandPart[] = []
  /** For how many more commands there is time, here and in lines within this one. */
  readonly #room: { left: number }
  readonly #rounds: LoopRounds
  /** Absolute names with stars, of which `mkdir` makes one in each round of a loop. */
  readonly #made = new Set<string>()
  /** Variables that end with it, if this is the line of a function. */
  readonly #ofFunction: string[] = []

  constructor(places: Places, start: Surroundings, depth: number, rest = '', room = { left: mostJudged }) {
    this.#places = places
    this.#scopes = new Scopes(start, places)
    this.#depth = depth
    this.#rest = rest
    this.#room = room
    this.#rounds = new LoopRounds(depth)
    this.#values = new LineValues({
      places,
      parts: () => this.#parts,
      scopes: this.#scopes,
      effectsOf: (part) => this.#judged.get(part) ?? this.#judgeAll([part]),
      // Also behind an option, as in `printf -vD`.
      mentions: (variable) => new RegExp(`(?:^|[^\\w-]|-\\w*)${RegExp.escape(variable)}(?!\\w)`).test(this.#rest),
    })
  }

  judge(line: string): readonly JudgedEffect[] {
    const parts = line.length > longestLine || this.#depth > deepest ? undefined : commandParts(line)
    if (!parts) return unclear
    this.#rest += line.replace(plainUses, ' ')
    this.#parts = parts
    this.#judgeAll(parts)
    const repeated = repeatedOf(parts)
    while (repeated.length > 0 && this.#rounds.begin()) {
      this.#scopes.repeat()
      this.#judgeAll(repeated)
    }
    this.#scopes.leaveBranches({ branch: [] })
    const atExit = this.#atExit.flatMap(({ line: last, scope }) => this.#judgeLine(last, this.#scopes.at(scope)))
    return [...[...this.#judged.values()].flat(), ...atExit]
  }

  #judgeAll(parts: readonly CommandPart[]): readonly JudgedEffect[] {
    return parts.flatMap((part) => {
      const command = withFoundAs(part.words.join(' ').replace(fillings, '…'), '…').slice(0, longestShown)
      const effects = this.#judgePart(part).map((judged) => ({ command, ...judged }))
      this.#judged.set(part, [...(this.#judged.get(part) ?? []), ...effects])
      return effects
    })
  }

  /**
   * Behind a condition, a variable may hold what it held before, whatever has set it since. If that is empty or leads out of the
   * project, nobody knows the variable there: `find $D -delete` could take the whole project, `> "$D/etc/hosts"` what lies
   * outside. Else both values lie in the project, and the line names only one of them.
   */
  #noteBranch(part: CommandPart, before: Surroundings): readonly JudgedEffect[] {
    const after = this.#scopes.at(part.scope)
    if (part.branch.length === 0 || after.variables === before.variables || this.#isSure(part, before)) return []
    const isOwn = (value: string) => value !== '' && before.folder.kindOf(value) === 'own'
    return [...new Set([...before.variables.keys(), ...after.variables.keys()])].flatMap((name) => {
      const [old, value] = [this.#values.valueOf(name, before), this.#values.valueOf(name, after)]
      if (old === value) return []
      if (isOwn(old) && !(isFound(old) && isOwn(value))) {
        // Of what nobody can name, all is kept.
        return isFilledIn(value) && namesAmong(value).length === 0 ? [] : misleading
      }
      // A counter leads nowhere else: `cd photos && i=1; for …`
      const isCounter = old === '' && /^\d+$/.test(value)
      this.#scopes.noteCondition(part, name, isOwn(old) ? eitherFound(old, value) : isCounter ? found : unknown)
      return []
    })
  }

  /** `cd src && F=a.ts`, where nothing before it could have removed the folder, and the `cd` can't fail otherwise. */
  #isSure(part: CommandPart, { folder }: Surroundings): boolean {
    const [first, second] = this.#parts
    if (this.#depth > 0 || first?.words[0] !== 'cd' || textsOf(first).length > 2 || !second?.isSequel) return false
    // `case $1 in a) cd src && D=docs;; esac`
    if (first.branch.length > 0) return false
    const inner = this.#partsWithin(part)
    const between = this.#parts.slice(1, this.#parts.indexOf(part)).filter((each) => !inner.includes(each))
    return (
      part.scope.join() === first.scope.join() &&
      part.branch.join() === second.branch.join() &&
      between.every(({ words }) => partSettings(words)[1].length === 0) &&
      folder.isHere &&
      folder.path !== undefined &&
      folder.isFolder('.')
    )
  }

  /** The commands whose output is put into its words. */
  #partsWithin({ words }: CommandPart): readonly CommandPart[] {
    return words.flatMap((word) =>
      [...word.matchAll(fillings)].flatMap(([, filled = '']) => this.#values.partsIn(filled) ?? []),
    )
  }

  #judgePart(part: CommandPart): readonly JudgedEffect[] {
    if (this.#room.left-- <= 0) return unclear
    const move = part.isFallback ? this.#moveBefore(part) : undefined
    const behind = this.#scopes.at((move ?? part).scope)
    this.#scopes.leaveBranches(part)
    this.#scopes.beginRound(part)
    // Also for those behind `cd dist || echo none | cat`.
    if (move) this.#scopes.stay({ branch: part.branch, scope: move.scope }, behind)
    const around = this.#scopes.at(part.scope)
    return [...this.#judgeCommand(part, around), ...this.#noteBranch(part, around)]
  }

  #judgeCommand(part: CommandPart, around: Surroundings): readonly JudgedEffect[] {
    const [first, name = '', body = ''] = part.words
    if (first === defining) {
      this.#scopes.keep(part, { functions: new Map([...around.functions, [name, body]]) })
      return []
    }
    const fillAll = (words: readonly string[]) => words.flatMap((word) => this.#values.fill(word, around))
    const [settings, command] = partSettings(this.#values.wordsOf(part, around))
    const names = namers.includes(command[0] ?? '') ? command : []
    if ([...settings, ...names].some((word) => hiddenCommand.test(word))) return unclear

    const { folder } = around
    const redirected = [
      ...writing(fillAll(part.writes).flatMap((file) => folder.replacing(file))),
      ...writing(fillAll(part.appends).flatMap((file) => folder.changing(file))),
      ...fillAll(part.reads).flatMap((file) => folder.looking(file)),
    ]
    const given = { ...withSettings(around, settings), exported: around.exported.union(new Set(settings.map(nameIn))) }
    if (command.length === 0) {
      this.#scopes.endRound(part)
      const isExported = settings.some((setting) => this.#places.variable(nameIn(setting)) !== '')
      this.#scopes.keep(part, { variables: given.variables, isPlain: isExported ? given.isPlain : around.isPlain })
      return redirected
    }
    const exported = declarations.includes(command[0]!) ? command : []
    return [
      ...redirected,
      ...([...settings, ...exported].some(namesServerElsewhere) ? [{ effect: 'leaves' } as const] : []),
      ...folder.takingKeys(
        'git',
        [...settings, ...exported].filter((setting) => setting.startsWith('GIT_WORK_TREE=')),
      ),
      ...(folder.ways.length > 1 || this.#isMisleading(part, command) ? [misleading] : []),
      ...(endsByName(part, [...(part.sources ?? []), ...this.#partsWithin(part)], folder)
        ? [{ effect: 'changesOutside' } as const]
        : []),
      ...(this.#judgeShellWord(withoutStarter(command), given, part) ?? this.#judgeWords(command, given, part)),
    ]
  }

  /** Of commands by which the shell changes something for those that follow. Nothing for programs. */
  #judgeShellWord(
    [name = '', ...args]: readonly string[],
    given: Surroundings,
    part: CommandPart,
  ): readonly JudgedEffect[] | undefined {
    const around = this.#scopes.at(part.scope)
    const setAll = (names: readonly string[], value: string) =>
      this.#scopes.keep(part, {
        variables: new Map([...given.variables, ...names.map((each) => [each, value] as const)]),
      })
    switch (name) {
      case 'trap': {
        const [line = ''] = operandsOf(args)
        if (args.length > 1 && line !== '-') this.#atExit.push({ line, scope: part.scope })
        return []
      }
      case 'exit':
      case 'return':
      case 'break':
      case 'continue':
        this.#scopes.end(part)
        return
      case 'set':
        this.#scopes.keep(part, { given: undefined })
        return
      case 'shift':
        this.#scopes.keep(part, { given: around.given?.toSpliced(1, Number(args[0] ?? 1)) })
        return
      case 'for': {
        // `for a; do` goes through what the line was given.
        const values = args.length > 1 ? args.slice(2) : this.#values.fill(quoted(filling('@')), around)
        setAll(args.slice(0, 1), this.#rounds.valueOf(part, values, this.#parts, around.folder))
        return []
      }
      case 'unset': {
        const names = operandsOf(args)
        if (names.some(isFilledIn)) this.#scopes.keep(part, { variables: new Map(), isTold: false })
        else if (!hasOption(args, 'f')) setAll(names, '')
        return []
      }
      case 'printf':
        if (args[0] === '-v') setAll(args.slice(1, 2), unknown)
        return
      case 'read':
      case 'mapfile':
      case 'readarray':
        setAll(operandsOf(args), this.#values.readBy(part, around))
        return []
      case 'cd':
      case 'pushd':
      case 'popd': {
        const [place] = operandsOf(args.filter((arg) => arg !== '-'))
        const isBack = args.includes('-') || name === 'popd' || (name === 'pushd' && !place)
        const behind = isBack
          ? ([around.before] as const)
          : this.#folderBehind(part, place ?? this.#places.home, around)
        this.#scopes.enter(part, ...behind)
        return []
      }
      case 'eval':
      case '.':
      case 'source':
        if (name === 'eval' && !this.#setsUpShell(part)) return
        this.#scopes.keep(part, { variables: new Map(), isTold: false })
        return name === 'eval' ? around.folder.changing() : undefined
    }
    if (!declarations.includes(name)) return
    // Elsewhere it fails.
    if (name === 'local' && (this.#depth === 0 || !definesFunction.test(this.#rest))) return []
    const names = operandsOf(args).map((arg) => nameIn(arg) || arg)
    if (/^(?:local|declare|typeset)$/.test(name) && !hasOption(args, 'g')) this.#ofFunction.push(...names)
    const { isPlain, variables } = withSettings(
      given,
      args.filter((arg) => assignment.test(arg)),
    )
    const isHidden = args.some((arg) => isFilledIn(arg) && !assignment.test(arg))
    this.#scopes.keep(part, isHidden ? { variables: new Map(), isTold: false, isPlain: false } : { variables, isPlain })
    if ((name === 'export' && !hasOption(args, 'n')) || hasOption(args, 'x'))
      this.#scopes.keep(part, { exported: around.exported.union(new Set(names)) })
    const isShown = args.length === 0 || args.includes('-p')
    return isShown ? this.#judgeWords(['printenv', ...operandsOf(args)], around) : []
  }

  /** `eval "$(conda shell.bash hook)"`, if that is the program. */
  #setsUpShell({ words }: CommandPart): boolean {
    const alone = words.length === 2 ? onlyFilling.exec(words[1]!)?.[1] : undefined
    const parts = this.#values.partsIn(alone ?? '') ?? []
    return parts.length === 1 && setUps.test(parts[0]!.words.join(' ')) && !definesFunction.test(this.#rest)
  }

  /** `python3 -c "$(curl a.test)"` */
  #isCodeFetched({ words }: Pick<CommandPart, 'words'> = { words: [] }): boolean {
    const code = words[words.findIndex((word) => /^-\w*[ce]$/.test(word)) + 1] ?? ''
    const parts = this.#values.partsIn(onlyFilling.exec(code)?.[1] ?? '') ?? []
    return parts.some(({ words: [program = ''] }) => /^(?:curl|wget)$/.test(program))
  }

  /** Where `cd` leads, or leaves the commands behind it, and on what condition that is sure. */
  #folderBehind(part: CommandPart, place: string, around: Surroundings): readonly [Folder, branch?: readonly number[]] {
    const folder = this.#folderAt(place, around)
    if (!this.#places.isHere) return [folder]
    if (isFound(place)) {
      // Nothing may have been printed: then it leads home.
      const others = [this.#places.home, ...namesAmong(place)].map((name) => this.#folderAt(name, around))
      return [others.reduce((perhaps, other) => perhapsAt(other, perhaps, this.#places), folder)]
    }
    const index = this.#parts.indexOf(part)
    if (folder.path === undefined) return [folder]
    // It fails where stars stand for several: `cd */`.
    const isOne = () => this.#places.filesNamed(`${folder.path}/.`)?.length === 1
    if (this.#isLeft(folder.path, this.#parts.slice(0, index)) ?? isOne()) return [folder]
    const { branch = [], isSequel } = this.#parts[index + 1] ?? {}
    const isSure = isSequel || branch.length > part.branch.length
    return isSure ? [folder, branch] : [perhapsAt(around.folder, folder, this.#places)]
  }

  /** Whether a folder is there behind commands that make or remove it. Nothing if none of them does. */
  #isLeft(folder: string, parts: readonly CommandPart[]): boolean | undefined {
    const name = new RegExp(String.raw`(?<![\w-])${RegExp.escape(path.basename(folder))}(?![\w-])`)
    const isRemoving = ({ effect, endangers = [], movedTo }: JudgedEffect) =>
      (effect === 'deletes' || movedTo !== undefined) && endangers.some((place) => isInside(place, folder))
    const isMaking = ({ endangers = [], isSparing }: JudgedEffect) =>
      isSparing && endangers.some((place) => (isPattern(place) ? name.test(place) : isInside(folder, place)))
    let isThere: boolean | undefined
    for (const part of parts) {
      const changes = (this.#judged.get(part) ?? []).filter(({ effect }) => !/^looks/.test(effect))
      if (changes.some(isRemoving)) isThere = false
      else if (changes.some(isMaking)) isThere = true
      else if (changes.length > 0 && !changes.some(({ endangers }) => endangers)) {
        // `git clone` tells no file that it makes, nor does what builds a folder anew: `rm -r dist; npm run build`.
        const isBuilding = isThere === false && !changes.some(({ isSparing }) => isSparing)
        if (isBuilding || textsOf(part).some((text) => isFilledIn(text) || name.test(text))) isThere = true
      }
    }
    return isThere
  }

  /** The `cd` before `|| …`. */
  #moveBefore(part: CommandPart): CommandPart | undefined {
    const move = this.#parts[this.#parts.indexOf(part) - 1]
    const [name = ''] = withoutStarter(partSettings(move?.words ?? [])[1])
    const isAround = move?.scope.every((bracket, depth) => part.scope[depth] === bracket)
    return moving.test(name) && isAround ? move : undefined
  }

  /** A loop isn't: while it runs, people save files. */
  #isMisleading(part: CommandPart, command: readonly string[]): boolean {
    const [name = '', ...args] = withoutStarter(command)
    if (moving.test(name)) {
      const next = this.#parts[this.#parts.indexOf(part) + 1]
      const { folder } = this.#scopes.at(part.scope)
      // `app/[id]` is the name of one folder.
      const mayBeSeveral = (word: string) => isPattern(word) && !folder.isFolder(word)
      return (
        part.isFallback === true ||
        next?.isFallback === true ||
        part.words.some((word) => isFilledIn(word) || mayBeSeveral(word))
      )
    }
    const isLinking = name === 'ln' || (name === 'cp' && hasOption(args, 'l', 'link'))
    // `notes-$(date +%F).md` may be there.
    return isLinking || tellsSystem(part) || name === 'shopt' || (shells.includes(name) && args.includes('-O'))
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
    const body = around.functions.get(program)
    if (body !== undefined) return this.#runWithin(body, around, part, words)
    if (foreignShells.includes(name)) return unclear
    if (file.includes('/') && !systemPrograms.test(file)) {
      const own = [...folder.changing(), ...effectsOfScript(name, args)]
      const isScript = folder.kindOf(file) === 'own' && !installed.test(file)
      return [...own, ...this.#judgeWords([name, ...args], around, part, isScript)]
    }
    if (name === 'eval') return this.#runWithin(args.join(' '), around, part)
    if (name === 'alias' || name === 'trap') return args.length > 0 ? unclear : []
    if (name === '.' || name === 'source' || shells.includes(name)) return this.#judgeShell(args, around, part)
    if (startsAnother(name)) return this.#judgeStarter(name, args, around, part)
    if (runsCode(name) && (isCodeHidden(args, part) || this.#isCodeFetched(part))) return unclear
    const call = { ...this.#callOf(name, args, around, part), isOfProject }
    if (name === 'mkdir')
      for (const made of operandsOf(args).filter(isPattern)) this.#made.add(folder.pathOf(made) ?? '')
    return [
      ...(runsCode(name) ? effectsOfCode(call) : []),
      ...(this.#tellsSecret(name, part) ? [{ effect: 'private' } as const] : []),
      ...folder.takingKeys(name, args),
      ...effectsOfProgram(call),
      ...this.#judgeTool(name, args, around),
    ]
  }

  /** Of a function or `eval`: what it changes belongs to the line, not to it alone. */
  #runWithin(line: string, around: Surroundings, part?: CommandPart, given = around.given): readonly JudgedEffect[] {
    const inner = this.#inner({ ...around, given })
    const effects = inner.judge(line)
    if (!part) return effects
    // It may have changed them for those that follow.
    const behind = inner.#scopes.at([0])
    if (behind.folder !== around.folder) this.#scopes.enter(part, behind.folder)
    const variables = new Map(behind.variables)
    for (const name of given === around.given ? [] : inner.#ofFunction) {
      const before = around.variables.get(name)
      if (before === undefined) variables.delete(name)
      else variables.set(name, before)
    }
    this.#scopes.keep(part, { ...behind, given: around.given, variables })
    return effects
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
    // `D=dist; sh -c 'rm -rf "$D"/*'`: there it is empty.
    const isGiven = ([name]: [string, string]) => around.exported.has(name) || this.#places.variable(name)
    const ofAnother = { ...around, variables: new Map([...around.variables].filter(isGiven)) }
    const command = args.findIndex((arg) => /^-\w*c$/.test(arg))
    if (command >= 0) {
      const start = args.findIndex((arg, index) => index > command && !arg.startsWith('-'))
      if (start < 0) return unclear
      const [line = '', ...given] = args.slice(start)
      // `bash -c "$line"`
      const isVariable = /^-\w*c$/.test(part?.words.at(-2) ?? '')
      return this.#judgeLine(isVariable ? [line, ...given].join(' ') : line, { ...ofAnother, given })
    }
    const [script] = hasOption(args, 's') ? [] : operandsOf(args).filter((arg) => !standardInput.includes(arg))
    if (script?.includes(unknown) || script === innerCommands) return unclear
    if (script !== undefined) return [...around.folder.changing(), ...effectsOfScript(script, args)]
    if (part?.sources) return unclear
    const input = this.#values.inputOf(part, around)
    return input === undefined ? around.folder.changing() : this.#judgeLine(input, ofAnother)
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
    if (name === 'xargs' || name === 'parallel') {
      const fed = commandsFedBy(name, own, started, this.#values.foundBy(part?.sources))
      const judged = fed?.flatMap((each) =>
        typeof each === 'string' ? this.#judgeLine(each, around) : this.#judgeWords(each, around),
      )
      return [...effects, ...(judged ?? unclear)]
    }
    const isPlain = around.isPlain && !isElevated && !(name === 'env' && own.length > 0)
    const does = started.length > 0 ? this.#judgeWords(started, { ...around, isPlain }, part) : around.folder.changing()
    return [...effects, ...does]
  }

  #judgeLine(line: string, around: Surroundings): readonly JudgedEffect[] {
    return this.#inner(around).judge(line)
  }

  #inner(around: Surroundings): LineJudge {
    return new LineJudge(this.#places, around, this.#depth + 1, this.#rest, this.#room)
  }

  #callOf(name: string, args: readonly string[], around: Surroundings, part?: CommandPart): ProgramCall {
    const input = this.#values.inputOf(part, around)
    return {
      ...around.folder,
      name,
      args,
      isOfProject: false,
      ...(input !== undefined && { input }),
      isPlain: around.isPlain && around.folder.kindOf('.') === 'own',
      isMade: (place) => this.#made.has(around.folder.pathOf(place) ?? place),
      isForTests: ['RAILS_ENV', 'MIX_ENV'].some((variable) => around.variables.get(variable) === 'test'),
      secretVariables: this.#values.secretVariables(around),
      wordsByFiles: () => this.#values.wordsByFiles(part, around),
      inFolder: (place, others) =>
        this.#judgeWords([name, ...others], { ...around, folder: this.#folderAt(place, around) }),
      starting: (words) => this.#judgeWords(words, around, part),
      running: (line) => this.#judgeLine(line, around),
    }
  }

  #folderAt(place: string, { folder }: Surroundings): Folder {
    return folderBehind(folder, place, this.#places)
  }

  /** `echo $TOKEN`. */
  #tellsSecret(program: string, part?: CommandPart): boolean {
    if (!part || (program !== 'echo' && program !== 'printf')) return false
    const secrets = this.#values.secretVariables(this.#scopes.at(part.scope))
    return secrets.some((name) => part.words.some((word) => holdsVariable(word, name)))
  }
}
