/*
 * Tells whether a command, already split into words, is known to do no more than its effects say.
 * Tables list the options or words that programs may get; on loading they become patterns, and
 * `programs` maps a name of one to three words to the judge of the arguments behind it. `isKnown`
 * picks the longest name that fits and asks its judge; a name without an entry is refused. Only
 * the form of arguments counts here: where they lead, `isPlainCommand` checks before it calls.
 */
import { isPrintingAwk, isPrintingSed } from './text-programs.ts'

/** Of a program that only looks: letters of options, letters that want a value, and words. Values are never files. */
type Options = readonly [letters: string, valued?: string, words?: string]

/**
 * The letters go into a character class, so `0-9` is a range and `-5` fits. In `grep -rn -A3 key
 * src`, `-rn` fits by its letters, `-A3` by a letter with its value, and the rest as words. `f` is
 * in neither list, as a file with patterns would follow it.
 */
const ofSearch: Options = [
  'abcEFGHhIilLnoPqrsvwxy0-9',
  'ABCme',
  'include exclude exclude-dir color max-count line-number ignore-case count only-matching files-with-matches',
]

/** An option that isn't here could write, start a program or name a file: `sort -oa`, `rg --pre=x`, `grep -fa`. */
const looking: Readonly<Record<string, Options>> = {
  ls: ['1AaBcdFfgGhiklmnopqRrSstuvXx', '', 'all color time-style'],
  cat: ['AbEensTtuv'],
  head: ['0-9qv', 'cn', 'lines bytes'],
  tail: ['0-9Ffqv', 'cn', 'lines'],
  wc: ['clmwL'],
  cut: ['s', 'bcdf', 'delimiter fields complement'],
  sort: ['bdfghiMnrsuV', 'kt', 'unique reverse numeric-sort human-numeric-sort'],
  tr: ['cCdst'],
  stat: ['stx', 'cf'],
  file: ['bi', '', 'brief mime-type'],
  du: ['abchkms', 'd', 'max-depth'],
  cmp: ['bls'],
  diff: ['BbiNquwy0-9', 'U', 'color brief unified strip-trailing-cr'],
  nl: ['', 'bnsvw'],
  comm: ['123', '', 'check-order nocheck-order total output-delimiter'],
  expand: ['i', 't', 'tabs initial'],
  fold: ['bs0-9', 'w', 'width'],
  tac: ['br', 's'],
  rev: [''],
  od: ['abcdfhiloOsvxDBHX', 'AjNtSw'],
  hexdump: ['bcCdovx', 'ens'],
  df: ['ahHikmPT'],
  free: ['bghkmtw'],
  uname: ['aimnoprsv'],
  md5sum: ['b'],
  sha256sum: ['b'],
  realpath: ['em'],
  readlink: ['efmn'],
  test: ['defrswxnz'],
  grep: ofSearch,
  zgrep: ofSearch,
  rg: [
    'acFHhIilNnopPqSsUuvwx0-9',
    'ABCMmdegrtT',
    'glob iglob type type-not sort color max-count max-depth context files hidden no-ignore no-heading heading line-number ignore-case fixed-strings count files-with-matches multiline stats json type-list',
  ],
}

/** With other options these write files or start programs, which are judged then: `tree -o ~/a`, `nm --plugin=x`. */
const mostlyLooking: Readonly<Record<string, Options>> = {
  // It reads on behind a letter that wants a value: `-Loa`.
  tree: ['adfhipsDFNLIP0-9', '', 'dirsfirst noreport gitignore'],
  iconv: ['cl', 'ft', 'from-code to-code list'],
  zcat: ['fq'],
  gzcat: ['fq'],
  bzcat: ['fq'],
  xzcat: ['fq'],
  zstdcat: ['fq'],
  nm: [
    'aACDgjnopPrSuv',
    'ft',
    'defined-only demangle dynamic extern-only numeric-sort print-size size-sort undefined-only',
  ],
  objdump: ['adDfhprRstTwxC', 'jM', 'all-headers demangle disassemble headers no-show-raw-insn section syms wide'],
  readelf: [
    'aAdehlnrsSuVWC',
    'px',
    'all dyn-syms dynamic file-header headers notes relocs sections segments syms wide',
  ],
}

/**
 * `diff`, `log` and `show` share these, so a name added here is allowed for all three.
 * `--output=a` writes a file and `--ext-diff` may start a program; neither is listed, so both are
 * refused.
 */
const ofChanges: Options = [
  'bpsuzwMR0-9',
  'nSGLU',
  'oneline graph all branches tags remotes decorate reverse merges no-merges first-parent follow patch no-patch name-only name-status numstat shortstat summary stat cached staged no-color no-renames word-diff minimal check quiet raw abbrev-commit left-right since until after before author committer grep date max-count skip diff-filter unified abbrev color ignore-submodules pretty format',
]

/** What git has of its own is told by their effects: whether the repository makes it start programs, and what is ordered. */
const git: Readonly<Record<string, Options>> = {
  status: ['sbvz', 'u', 'short branch porcelain ignored untracked-files show-stash'],
  diff: ofChanges,
  log: ofChanges,
  show: ofChanges,
  shortlog: ['sne'],
  blame: ['wMCes', 'L'],
  describe: ['', '', 'tags always all long abbrev'],
  'rev-parse': ['q', '', 'short verify abbrev-ref show-toplevel show-prefix is-inside-work-tree git-dir'],
  'rev-list': ['0-9', 'n', 'count all left-right max-count no-merges first-parent'],
  'merge-base': ['', '', 'all is-ancestor fork-point'],
  'ls-files': ['cdmosuz', '', 'others exclude-standard cached modified deleted stage error-unmatch'],
  'ls-tree': ['rdtlz', '', 'name-only name-status full-tree'],
  'cat-file': ['pets'],
  grep: ['aEFGHhIilLnPqvwWc0-9', 'ABCme', 'cached line-number count name-only'],
  add: ['AupNv', '', 'all update'],
  commit: ['aqsv', 'm', 'amend no-edit all allow-empty signoff quiet no-verify message'],
  push: ['fquvn', '', 'set-upstream tags follow-tags force force-with-lease dry-run'],
}

/**
 * Gives several programs the same pattern. `/(?!)/` fits nothing, not even an empty word, so a
 * program with it passes only without arguments: `hostname` does, `hostname a` does not.
 */
const forAll = (names: readonly string[], words: RegExp) => Object.fromEntries(names.map((name) => [name, words]))

/** They fit all arguments of these. */
const telling: Readonly<Record<string, RegExp>> = {
  echo: /.*/,
  printf: /(?!-)[^%]*/,
  basename: /[^-].*/,
  dirname: /[^-].*/,
  uniq: /-[cdiu]+/,
  date: /\+.*|-[uIR]/,
  jq: /-[cersMS]+|(?!-|.*(?:env|ENV|import|include|module)).*/,
  find: /-(?:i?name|i?path|type|size|[acm](?:time|min)|m(?:ax|in)depth|empty|print0?|prune|not|or?|and?|newer|ls|perm|\d+\w?)|[^-].*/,
  ps: /aux|-ef|-A|--sort=.*/,
  // One that begins with `@` holds options.
  strings: /-\w+|[^-@].*/,
  javap: /-(?:[clpsv]|constants|package|private|protected|public|verbose)|[^-@].*/,
  which: /[\w.+-]+/,
  'command -v': /[\w.+-]+/,
  sleep: /[\d.]+/,
  ...forAll(
    ['pwd', 'true', 'false', 'whoami', 'hostname', 'nproc', 'uptime', 'groups', 'umask', 'mount', 'crontab -l'],
    /(?!)/,
  ),
  ...forAll(['id', 'lsblk', 'lscpu', 'last', 'who', 'w', 'column'], /-[afnptu]+|\w+/),
  ...forAll(['ip addr', 'ip a', 'ip link', 'ip route', 'ip r'], /show|list/),
  ss: /-[aelmnoprstuwx46]+/,
  lsof: /-[nPt]*(?:i.*)?|:\d+/,
  top: /-[bn]+\d*|\d+/,
  dmesg: /-[HTkx]+/,
  journalctl: /-[befknprux]+\d*|--(?:boot|grep|lines|no-pager|priority|since|unit|until|user)(?:=.*)?|[^-].*/,
  ...forAll(['systemctl status', 'systemctl --user status'], /--no-pager|[^-].*/),
  ...forAll(
    ['systemctl list-units', 'systemctl list-timers', 'systemctl --user list-timers'],
    /--(?:all|no-pager|failed)/,
  ),
  ...forAll(
    ['dpkg -l', 'dpkg -L', 'dpkg -s', 'apt list', 'apt show', 'apt-cache policy'],
    /--(?:installed|upgradable)|[^-].*/,
  ),
  ...forAll(['docker ps', 'docker images', 'docker compose ps'], /-[aq]+|--(?:all|filter|format)(?:=.*)?|[^-].*/),
  ...forAll(['docker logs', 'docker compose logs'], /-[fnt]+|--(?:follow|since|tail|timestamps)(?:=.*)?|[^-].*/),
  ...forAll(
    ['pip list', 'pip show', 'pip freeze', 'npm ls', 'conda list', 'conda info', 'conda env list'],
    /--envs|--depth=\d+|[^-].*/,
  ),
  ...forAll(['bash -n', 'sh -n', 'zsh -n', 'shellcheck'], /[^-].*/),
  ...forAll(
    ['node --version', 'node -v', 'npm --version', 'npm -v', 'python3 --version', 'python --version', 'git --version'],
    /(?!)/,
  ),
  // Others let a project say which of their versions starts.
  ...forAll(['java -version', 'java --version', 'javac -version', 'javac --version', 'gcc --version'], /(?!)/),
  ...forAll(['g++ --version', 'clang --version', 'make --version', 'cmake --version', 'php -v', 'ssh-add -l'], /(?!)/),
  'git branch': /-[arv]+|--(?:all|remotes|list|show-current|verbose|merged|no-merged)/,
  'git tag': /-l|--list/,
  'git remote': /-v/,
  'git remote get-url': /\w+/,
  'git stash list': /(?!)/,
  'git stash show': /-p|--stat|stash@.*/,
  'git worktree list': /(?!)/,
  'git reflog': /-\d+/,
  'git config --get': /(?:user|remote|branch|core|init|pull)\.[\w./-]+/,
  'gh pr create': /.*/,
}

/**
 * Gets the arguments without the words that made up the name: for `git log -p` only `-p`.
 */
type Judge = (args: readonly string[]) => boolean

/**
 * Makes one pattern of the three parts, which is tried on each argument alone. It fits joined
 * letters, where one that wants a value takes the rest, as in `-n5`; a listed word with or without
 * `=`; a bare `-` or `--`; whatever begins without a dash; and an empty argument. A value that
 * stands apart is tried like the others: `grep -e -foo` is refused for `-foo`.
 */
const byOptions = ([letters, valued = '', words = '']: Options): Judge => {
  // Without listed words the group would be empty and `--=a` would fit, so `(?!)` takes its place.
  // Letters need nothing like it: in JavaScript an empty class `[]` fits no sign.
  const [inWords, noWord] = [words.replaceAll(' ', '|'), '(?!)']
  // For `%G` git starts the program that checks signatures.
  return byWords(new RegExp(`-[${letters}]*(?:[${valued}].*)?|--(?:(?:${inWords || noWord})(?:=(?!.*%G).*)?)?|[^-].*|`))
}

/** In a file behind such a sign stand more options. */
const withoutLists =
  (judge: Judge): Judge =>
  (args) =>
    judge(args) && !args.some((arg) => arg.startsWith('@'))

function byWords({ source }: RegExp): Judge {
  // The group binds `^` and `$` to all alternatives. Without it, `-n|[^-].*` would let `-nx`
  // through, as the first alternative would have no end. With `s` a dot fits line breaks too, so a
  // text of several lines passes as one word. Flags of the given pattern are dropped.
  const word = new RegExp(`^(?:${source})$`, 's')
  return (args) => args.every((arg) => word.test(arg))
}

/**
 * The prefix turns `log` into `git log`, the form in which `isKnown` joins words to look them up.
 */
const mapped = <Value, Result>(table: Readonly<Record<string, Value>>, change: (value: Value) => Result, prefix = '') =>
  Object.entries(table).map(([name, value]) => [prefix + name, change(value)] as const)

/**
 * `git` alone has no entry, so `git gc` finds nothing and is refused until a table lists it. As
 * this is a map, a program called `constructor` finds nothing either.
 */
const programs: ReadonlyMap<string, Judge> = new Map([
  ...mapped(looking, byOptions),
  ...mapped(mostlyLooking, (options) => withoutLists(byOptions(options))),
  ...mapped(git, byOptions, 'git '),
  ...mapped(telling, byWords),
  ['sed', isPrintingSed],
  ['awk', isPrintingAwk],
])

/** Whether a program is known to do no more with these arguments than its effects tell. */
export function isKnown(words: readonly string[]): boolean {
  // The longest name must come first: `git remote get-url origin` is found by three words, and its
  // judge gets `origin`. By two, `git remote` would get `get-url` and refuse it. A line shorter
  // than the length tried does no harm: `pwd` is found with a count of 3, and both slices below
  // simply stop at its end.
  const count = [3, 2, 1].find((length) => programs.has(words.slice(0, length).join(' '))) ?? 0
  // A count of 0 looks up an empty name, which has no entry, so unknown programs and an empty list
  // give false.
  return programs.get(words.slice(0, count).join(' '))?.(words.slice(count)) ?? false
}

/** With other arguments some of them write, too. */
export const isReader = (program: string): boolean => Object.hasOwn(looking, program)
