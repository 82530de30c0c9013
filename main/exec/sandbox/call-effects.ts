/*
 * Works out from the text of a shell command line what it would do to files and to the world
 * outside. The line is split into parts, judged in order, because each can change the folder,
 * variables and environment that later parts start from. Within a part, redirections come first,
 * then the shell's own words, then the program. Programs that start others lead back into the same
 * judging, and a nested line gets a new judge one level deeper. What can't be told becomes an
 * unclear effect.
 */
import path from 'node:path'
import { type CommandPart, commandParts, fillings, found, isFilledIn, unknown } from './command-parts.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { holdsKeys, kindOfPlace, type Places } from './places.ts'
import { operandsOf, type ProgramCall } from './program-call.ts'
import { effectsOfProgram } from './program-effects.ts'

/**
 * Beyond this length a line isn't split at all, and its only effect is unclear.
 */
const longestLine = 100_000
const mostWords = 1000
/** Of a variable. By `x=$x$x` it could grow without end. */
const longestValue = 10_000
/**
 * The outermost line has depth 0, so levels 0 to 6 are judged and a line nested at level 7 is
 * unclear.
 */
const deepest = 6

const unclear: readonly JudgedEffect[] = [{ effect: 'unclear' }]

/** What each command of a line does, also behind other programs, within brackets and within words. */
export function effectsOfCommand(line: string, cwd: string, places: Places): readonly JudgedEffect[] {
  return new LineJudge(places, { cwd, variables: new Map(), isPlain: true }, 0).judge(line)
}

/** What commands so far have changed for those that follow. */
interface Surroundings {
  /** Nothing when it can't be told. */
  readonly cwd: string | undefined
  /**
   * A value may itself hold the marks for found or unknown text, so having an entry doesn't mean
   * that the value is known.
   */
  readonly variables: ReadonlyMap<string, string>
  /** Nobody has changed the environment of programs. */
  readonly isPlain: boolean
}

/** Words of the shell that stand before a command; `-p` belongs to `time`. */
const leadingWords = ['if', 'then', 'elif', 'else', 'while', 'until', 'do', '!', '{', 'time', '-p', 'coproc']
const closingWords = ['fi', 'done', 'esac', '}', ')']
const assignment = /^([A-Za-z_]\w*)\+?=(.*)$/s
/** They change nothing that a program does for the person. */
const harmlessVariables = /^(?:CI|LANG|LC_\w+|GIT_TERMINAL_PROMPT|NO_COLOR|FORCE_COLOR)$/
const declarations = ['export', 'local', 'declare', 'readonly', 'typeset']
const shells = ['sh', 'bash', 'zsh', 'dash', 'ksh', 'fish']
/** Programs that start another one, with the letters of options that want a value. */
const starters: Readonly<Record<string, string>> = {
  builtin: '',
  caffeinate: 't',
  command: '',
  doas: 'uC',
  env: 'uCS',
  exec: 'a',
  ionice: 'cn',
  nice: 'n',
  noglob: '',
  nohup: '',
  setsid: '',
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

class LineJudge {
  readonly #places: Places
  readonly #start: Surroundings
  readonly #depth: number
  /**
   * Keyed by the joined numbers of a scope, such as "0,1". An entry appears only once a part of
   * that scope has changed something.
   */
  readonly #scopes = new Map<string, Surroundings>()
  /**
   * Filled in the order of the parts, so a part can ask about earlier ones. One that isn't judged
   * yet counts as not harmless.
   */
  readonly #judged = new Map<CommandPart, readonly JudgedEffect[]>()
  #parts: readonly CommandPart[] = []

  constructor(places: Places, start: Surroundings, depth: number) {
    this.#places = places
    this.#start = start
    this.#depth = depth
  }

  judge(line: string): readonly JudgedEffect[] {
    const parts = line.length > longestLine || this.#depth > deepest ? undefined : commandParts(line)
    const size = ({ reads, words, writes }: CommandPart) => words.length + reads.length + writes.length
    // Redirections count as words here, so a great many of them reach the limit as well.
    if (!parts || parts.reduce((sum, part) => sum + size(part), 0) > mostWords) return unclear
    this.#parts = parts
    for (const part of parts) this.#judged.set(part, this.#judgePart(part))
    return [...this.#judged.values()].flat()
  }

  #surroundings(scope: readonly number[]): Surroundings {
    // Looks outwards until a scope has an entry: [0,1,2] sees what [0,1] changed, but [0] doesn't
    // see it. A change in an inner scope therefore ends with that scope.
    return this.#scopes.get(scope.join()) ?? (scope.length > 1 ? this.#surroundings(scope.slice(0, -1)) : this.#start)
  }

  #judgePart(part: CommandPart): readonly JudgedEffect[] {
    const around = this.#surroundings(part.scope)
    // Changes hold for later parts of this scope. The rest is read anew, so only the given fields
    // are replaced.
    const keep = (changed: Partial<Surroundings>) => {
      const now = this.#surroundings(part.scope)
      this.#scopes.set(part.scope.join(), { ...now, ...changed })
    }
    // One word can become none or several: with an empty x, `$x rm a` is judged as `rm a`.
    const words = part.words.flatMap((word) => this.#fill(word, around))
    // Drops the word and the name after it. Of `function f { rm a` the brace goes next, which
    // leaves `rm a`.
    if (words[0] === 'function') words.splice(0, 2)
    // A loop, because such words can follow each other: `if ! time -p make` comes down to `make`.
    while (leadingWords.includes(words[0] ?? '')) words.shift()
    if (closingWords.includes(words[0] ?? '')) words.shift()

    // Names are filled in with the surroundings from before this part, as its own assignments have
    // not been read yet.
    const files = (names: readonly string[]) => names.flatMap((name) => this.#fill(name, around))
    const effects = [
      ...files(part.writes).flatMap((file) => this.#changing(file, around)),
      ...files(part.reads).flatMap((file) => this.#looking(file, around)),
    ]
    const given = new Map(around.variables)
    let { isPlain } = around
    let isExported = false
    const assign = (word: string) => {
      const [, name = '', value = ''] = assignment.exec(word) ?? []
      given.set(name, value.length > longestValue ? unknown : value)
      // An empty value or a harmless name keeps the environment plain. Once lost, plainness
      // doesn't come back through a later assignment.
      isPlain &&= harmlessVariables.test(name) || value === ''
      isExported ||= this.#places.variable(name) !== ''
    }
    while (assignment.test(words[0] ?? '')) assign(words.shift()!)
    const [first, ...args] = words
    if (first === undefined) {
      // An assignment without a program stays within the shell, so `A=1` alone keeps things plain
      // unless the name may be in the environment already. Before a program, as in `A=1 make`, it
      // counts for that call and isn't kept.
      keep({ variables: given, isPlain: isPlain || (around.isPlain && !isExported) })
      return effects
    }
    // Unlike a bare assignment, `export A=1` takes the plain state from all later programs in this
    // scope.
    if (declarations.includes(first)) {
      for (const word of args.filter((arg) => assignment.test(arg))) assign(word)
      keep({ variables: given, isPlain })
      return effects
    }
    if (first === 'for' || first === 'select' || first === 'read') {
      // Of several values the one counts that leads farthest away.
      const values = first === 'read' ? [this.#isHarmless(part.source) ? found : unknown] : args.slice(2)
      const isStray = (value: string) => this.#kindOf(value, around) !== 'own'
      const names = first === 'read' ? operandsOf(args) : args.slice(0, 1)
      for (const name of names) given.set(name, values.find(isStray) ?? values[0] ?? unknown)
      keep({ variables: given })
      return effects
    }
    if (first === 'cd' || first === 'pushd' || first === 'popd') {
      const [folder] = operandsOf(args.filter((arg) => arg !== '-'))
      const isBack = args.includes('-') || first === 'popd' || (first === 'pushd' && !folder)
      // A folder that can't be resolved is kept as undefined, which makes relative places in later
      // parts unclear. Without a folder, `cd` leads home.
      keep({ cwd: isBack ? this.#start.cwd : this.#resolve(folder ?? this.#places.home, around) })
      return effects
    }
    return [...effects, ...this.#judgeWords(words, { ...around, variables: given, isPlain }, part)]
  }

  #judgeWords(words: readonly string[], around: Surroundings, part?: CommandPart): readonly JudgedEffect[] {
    const [program = '', ...args] = words
    // The name must be certain, or the wrong program would be judged. A lone `[` passes, since the
    // pattern wants a character after it.
    if (isFilledIn(program) || (program !== '[[' && /[*?{]|\[./.test(program))) return unclear
    // `/usr/bin/RM` and `rm` are judged alike.
    const name = path.posix.basename(program).toLowerCase()
    if (name === 'eval') return this.#judgeLine(args.join(' '), around)
    if (name === 'alias' || name === 'trap') return args.length > 0 ? unclear : []
    if (shells.includes(name)) return this.#judgeShell(args, around, part)
    if (Object.hasOwn(starters, name)) return this.#judgeStarter(name, args, around, part)
    const effects = [...this.#keysIn(name, args, around), ...effectsOfProgram(this.#callOf(name, args, around))]
    // In another environment a name can stand for another program.
    return around.isPlain ? effects : [...effects, ...this.#changing(undefined, around)]
  }

  /** A script hides what it does, a line of commands doesn't. */
  #judgeShell(args: readonly string[], around: Surroundings, part?: CommandPart): readonly JudgedEffect[] {
    // Also finds joined letters: in `bash -lc 'rm a'` the next argument that isn't an option, `rm
    // a`, is judged as a line.
    const command = args.findIndex((arg) => /^-\w*c$/.test(arg))
    if (command >= 0) {
      const line = args.slice(command + 1).find((arg) => !arg.startsWith('-'))
      return line === undefined ? unclear : this.#judgeLine(line, around)
    }
    const [script] = operandsOf(args)
    if (script?.includes(unknown)) return unclear
    if (script !== undefined) return this.#changing(undefined, around)
    // Text given directly as input can be read here. What comes through a pipe or from a file
    // can't, and is unclear.
    if (part?.input !== undefined) return this.#judgeLine(part.input, around)
    return part?.source || part?.reads.length ? unclear : this.#changing(undefined, around)
  }

  #judgeStarter(
    name: string,
    args: readonly string[],
    around: Surroundings,
    part?: CommandPart,
  ): readonly JudgedEffect[] {
    const rest = [...args]
    let { isPlain } = around
    while (rest.length > 0) {
      const word = rest[0]!
      const isSetting = name === 'env' && assignment.test(word)
      // Passes over options, settings of `env` and plain numbers or durations. In `timeout -k 5
      // 10s make`, `-k` takes the 5 with it, `10s` matches by itself, and `make` ends the loop.
      if (!isSetting && !/^-|^[\d.]+[smhd]?$/.test(word)) break
      rest.shift()
      if (isSetting || name === 'env') isPlain = false
      if (name === 'env' && /^(?:-\w*S|--split)/.test(word)) return unclear
      // Only a letter standing alone takes the next word: `-u root` drops both, while `-uroot`
      // already holds its value.
      const wantsValue = /^-\w$/.test(word) ? starters[name]!.includes(word[1]!) : valuedWords.test(word)
      if (wantsValue) rest.shift()
    }
    if (name === 'command' && args.some((arg) => /^-[vV]$/.test(arg))) return [{ effect: 'looks' }]
    const own: readonly JudgedEffect[] = name === 'sudo' || name === 'doas' ? [{ effect: 'changesOutside' }] : []
    // What it adds to the command are names that other commands have found.
    const names = name === 'xargs' ? [this.#isHarmless(part?.source) ? found : unknown] : []
    if (rest.length === 0)
      return name === 'xargs' ? [{ effect: 'looks' }] : [...own, ...this.#changing(undefined, around)]
    // With `sudo` or `doas` the command behind is no longer plain, whatever it is.
    return [...own, ...this.#judgeWords([...rest, ...names], { ...around, isPlain: isPlain && own.length === 0 })]
  }

  #judgeLine(line: string, around: Surroundings): readonly JudgedEffect[] {
    return new LineJudge(this.#places, around, this.#depth + 1).judge(line)
  }

  #callOf(name: string, args: readonly string[], around: Surroundings): ProgramCall {
    // A program counts as plain only in a known folder of the own places; elsewhere the same words
    // get the stricter judgement.
    const isAtHome = around.cwd !== undefined && this.#kindOf('.', around) === 'own'
    return {
      name,
      args,
      isPlain: around.isPlain && isAtHome,
      changing: (place) => this.#changing(place, around),
      looking: (place) => this.#looking(place, around),
      pathOf: (place) => this.#resolve(place, around),
      // Judges the same program again from another folder, for options such as `-C` of git.
      inFolder: (folder, others) =>
        this.#judgeWords([name, ...others], { ...around, cwd: this.#resolve(folder, around) }),
      starting: (words) => this.#judgeWords(words, around),
      running: (line) => this.#judgeLine(line, around),
    }
  }

  /** Puts in what is known. A variable that stands alone can make several words. */
  #fill(word: string, around: Surroundings): readonly string[] {
    const filled = word.replace(fillings, (_, name: string) => {
      // A name such as `2:4` stands for the output of parts 2 and 3. A variable's name has no
      // colon, so `end` stays undefined.
      const [first, end] = name.split(':').map(Number)
      if (end !== undefined) {
        const parts = this.#parts.slice(first, end)
        if (parts.length === 1 && isTemporary(parts[0]!)) return '/tmp/mktemp'
        return parts.every((part) => this.#isHarmless(part)) ? found : unknown
      }
      if (name === 'HOME') return this.#places.home
      if (name === 'PWD') return around.cwd ?? unknown
      if (!name || /^\d/.test(name)) return unknown
      // What the line has set comes before what was there at the start.
      return around.variables.get(name) ?? this.#places.variable(name) ?? unknown
    })
    // With `x` as `a b`, the word `$x` gives two words, but `pre$x` stays one.
    const isVariable = word !== filled && word.replace(fillings, '') === ''
    return isVariable ? filled.split(/\s+/).filter(Boolean) : [filled]
  }

  /** What it prints can hardly name a place outside. */
  #isHarmless(part: CommandPart | undefined): boolean {
    if (!part) return false
    const around = this.#surroundings(part.scope)
    // A part without any effects passes as well, since `every` holds for an empty list.
    const isClean = this.#judged.get(part)?.every(({ effect }) => effect === 'looks' || effect === 'changes') ?? false
    const strays = part.words.slice(1).some((word) => /^[~/]|\.\./.test(word) && this.#kindOf(word, around) !== 'own')
    // Follows the pipe back to its beginning: one doubtful part there spoils the result for all
    // that follow.
    return isClean && !strays && (!part.source || this.#isHarmless(part.source))
  }

  #resolve(named: string, { cwd }: Surroundings): string | undefined {
    // Names found by other commands count as the folder they stand in, so `src/` with such a name
    // is judged as `src`.
    const place = named.replaceAll(found, '.')
    if (isFilledIn(place)) return
    if (/^~(?:\/|$)/.test(place)) return path.join(this.#places.home, place.slice(1))
    // `~name` is the home of somebody else and isn't looked up; a relative place needs a known
    // folder.
    if (place.startsWith('~') || (cwd === undefined && !path.isAbsolute(place))) return
    return path.resolve(cwd ?? '/', place)
  }

  #kindOf(place: string, around: Surroundings) {
    const file = this.#resolve(place, around)
    return file === undefined ? 'unclear' : kindOfPlace(this.#places, file)
  }

  /**
   * Leaving out the place means the current folder, which callers use for programs that may change
   * anything there.
   */
  #changing(place = '.', around: Surroundings): readonly JudgedEffect[] {
    const kind = this.#kindOf(place, around)
    if (kind === 'nowhere') return [{ effect: 'looks' }]
    if (kind === 'own') return [{ effect: 'changes' }]
    if (kind === 'private') return [{ effect: 'changesOutside' }, { effect: 'private' }]
    return kind === 'outside' ? [{ effect: 'changesOutside' }] : unclear
  }

  /** Also for `--file=/etc/passwd` and `-f/etc/passwd`. */
  #looking(arg: string, around: Surroundings): readonly JudgedEffect[] {
    // An unclear place counts as outside here, while changing one is unclear. Looking at own
    // places adds no effect.
    const kind = this.#kindOf(valueIn(arg), around)
    if (kind === 'private') return [{ effect: 'private' }]
    return kind === 'outside' || kind === 'unclear' ? [{ effect: 'looksOutside' }] : []
  }

  /** Whoever gets a key as an argument reads it, and so does who takes the folder above. */
  #keysIn(name: string, args: readonly string[], around: Surroundings): readonly JudgedEffect[] {
    if (name === 'echo' || name === 'printf') return []
    // These go through whole folders, `cp` and `grep` only with a recursive option, so a folder
    // above a key is enough.
    const takesAll =
      ['rg', 'tar', 'zip', 'rsync'].includes(name) ||
      (['grep', 'cp', 'scp'].includes(name) && args.some((arg) => /^-\w*[rRa]|^--(?:rec|arch)/.test(arg)))
    const isKey = (arg: string) => {
      const file = this.#resolve(valueIn(arg), around)
      // A place that can't be resolved isn't taken for a key; other checks have to deal with it.
      if (file === undefined) return false
      return (
        kindOfPlace(this.#places, file) === 'private' ||
        (takesAll && !arg.startsWith('-') && holdsKeys(this.#places, file))
      )
    }
    return args.some(isKey) ? [{ effect: 'private' }] : []
  }
}

/** It prints the name of a new file or folder for temporary things, unless an argument says where. */
const isTemporary = ({ words: [name, ...args] }: CommandPart) =>
  name === 'mktemp' && args.every((arg) => /^-(?!p|-tmpdir=)/.test(arg))

/** The place in `--file=place`, `-fplace`, `if=place`, `@place` and `host:place`. */
const valueIn = (arg: string): string => /^(?:-\w(?=[/~.])|-*[\w-]+[=:]@?|@)(.+)$/s.exec(arg)?.[1] ?? arg
