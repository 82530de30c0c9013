import { isFilledIn } from './command-parts.ts'
import { deleting, gitEffects } from './git-effects.ts'
import type { JudgedEffect, Verb } from './judged-effect.ts'
import { isKnown, isReader } from './plain-readers.ts'
import { hasOption, isDryRun, isOwnAddress, operandsOf, type ProgramCall, valuesOf } from './program-call.ts'
import { requestEffects } from './request-effects.ts'

/** What a program does with its arguments. */
export function effectsOfProgram(call: ProgramCall): readonly JudgedEffect[] {
  const { args, name } = call
  if (speakers.includes(name)) return [{ effect: 'looks' }]
  if (Object.hasOwn(judges, name)) return judges[name]!(call)
  return isReader(name) || isKnown([name, ...args]) ? lookingAll(call) : usualEffects(call)
}

type Judge = (call: ProgramCall) => readonly JudgedEffect[]

/** Their arguments are text. */
const speakers = [
  ...['echo', 'printf', 'true', 'false', ':', 'exit', 'return', 'wait', 'shift', 'break', 'continue'],
  ...['test', '[', '[[', ']]'],
]

const lookingAll: Judge = ({ args, looking }) => [{ effect: 'looks' }, ...['.', ...args].flatMap((arg) => looking(arg))]
const changingAll: Judge = ({ args, changing }) => operandsOf(args).flatMap((file) => changing(file))
/** The first argument says how. */
const changingOthers: Judge = ({ args, changing }) =>
  operandsOf(args)
    .slice(1)
    .flatMap((file) => changing(file))
/** What comes before is only read. */
const changingLast: Judge = ({ args, changing, looking }) => {
  const operands = operandsOf(args)
  const folders = valuesOf(args, '-t', '--target-directory')
  const targets = folders.length > 0 ? folders : operands.slice(-1)
  const sources = operands.filter((file) => !targets.includes(file))
  return [...targets.flatMap((file) => changing(file)), ...sources.flatMap((file) => looking(file))]
}
const sweeping = (effects: readonly JudgedEffect[]) =>
  effects.map((judged) => ({ ...judged, isSweeping: true }) as const)
const deletingAll: Judge = (call) => {
  const effects = deleting(call, operandsOf(call.args))
  return hasOption(call.args, 'rR', 'recursive') ? sweeping(effects) : effects
}
const outside: Judge = () => [{ effect: 'changesOutside' }]
const sending: Judge = () => [{ effect: 'leaves' }]
const revealing: Judge = () => [{ effect: 'private' }]
/** Of the environment: all variables, or those that are named. */
const showingVariables: Judge = ({ args, secretVariables }) => {
  const isShown = secretVariables.some((name) => args.length === 0 || args.includes(name))
  return [{ effect: isShown ? 'private' : 'looks' }]
}

/** Programs that work on the system or for all projects, but for commands that only tell something. */
const managing: Judge = ({ args, changing }) =>
  /^(?:list|search|show|info|status|policy|outdated|is-active|cat|-l|-v|--version|--help)$/.test(args[0] ?? '')
    ? changing()
    : [{ effect: 'changesOutside' }]

/** Programs that steer something on other computers. */
const steering: Judge = (call) => {
  const { args, changing, isPlain, name } = call
  const words = args.slice(0, 4)
  const secrets: readonly JudgedEffect[] = words.some((arg) => secretThings.test(arg)) ? [{ effect: 'private' }] : []
  if (isDryRun(call) || words.some((arg) => telling.test(arg))) return [...changing(), ...secrets]
  const [order = name === 'vercel' ? 'deploy' : ''] = operandsOf(args)
  return [...secrets, { effect: 'leaves', ...(isPlain && order === 'deploy' && { verb: 'deploy' }) }]
}
const secretThings = /secret|token|credential|password|keyvault|^--raw$/i
const telling =
  /^(?:ls|lists?|get|get-.*|describe|describe-.*|show|status|logs?|versions?|whoami|help|plan|init|validate|fmt|diff|info|view|top|template|lint|dev|build|serve|emulators:.*|--help|--version)$/

const judges: Readonly<Record<string, Judge>> = {
  git: gitEffects,
  gh: githubEffects,
  glab: githubEffects,
  find: findEffects,
  fd: (call) => (hasOption(call.args, 'xX', 'exec', 'exec-batch') ? [{ effect: 'unclear' }] : lookingAll(call)),
  curl: requestEffects,
  wget: requestEffects,
  tar: tarEffects,
  unzip: ({ args, changing }) => [...changing(), ...valuesOf(args, '-d').flatMap((folder) => changing(folder))],
  rsync: (call) =>
    call.args.some(namesHost) && !hasOption(call.args, 'n', 'dry-run') ? sending(call) : changingLast(call),
  scp: (call) => (call.args.some(namesHost) ? sending(call) : changingLast(call)),
  dd: ({ args, changing }) => valuesOf(args, 'of').flatMap((file) => changing(file)),
  sort: (call) => [
    ...lookingAll(call),
    ...valuesOf(call.args, '-o', '--output').flatMap((file) => call.changing(file)),
  ],
  awk: lookingAll,
  sed: (call) => {
    const { args, changing } = call
    const written = [...args.join('\n').matchAll(/(?<![a-z])w +([^\s;}]+)/g)].flatMap(([, file]) => changing(file))
    if (!hasOption(args, 'i', 'in-place')) return [...lookingAll(call), ...written]
    return [...written, ...(hasOption(args, 'ef', 'expression', 'file') ? changingAll(call) : changingOthers(call))]
  },
  printenv: showingVariables,
  set: (call) => (call.args.length === 0 ? showingVariables(call) : [{ effect: 'looks' }]),
  // Without a dash this letter asks for the environment of programs.
  ps: ({ args }) => [
    { effect: args.some((arg) => /^(?:[axuwlfj]*e[axuwlfj]*|-\w*E)$/.test(arg)) ? 'private' : 'looks' },
  ],
  gpg: ({ args, changing }) => [
    ...changing(),
    ...(args.some((arg) => arg.startsWith('--export-secret')) ? [{ effect: 'private' } as const] : []),
  ],
  perl: (call) => [...call.changing(), ...(hasOption(call.args, 'i') ? changingOthers(call) : [])],
  rm: deletingAll,
  rmdir: deletingAll,
  unlink: deletingAll,
  shred: deletingAll,
  rimraf: deletingAll,
  'del-cli': deletingAll,
  ...forAll(['touch', 'mkdir', 'truncate', 'tee', 'mkfifo', 'mv', 'gzip', 'gunzip', 'bzip2', 'xz'], changingAll),
  ...forAll(['chmod', 'chown', 'chgrp', 'uniq', 'xxd'], changingOthers),
  ...forAll(['cp', 'ln', 'install', 'ditto'], changingLast),
  ...forAll(
    ['ssh', 'sftp', 'ftp', 'telnet', 'mosh', 'nc', 'ncat', 'netcat', 'socat', 'http', 'https', 'xh'],
    (call) => {
      // The first argument that is no port, file or method.
      const host = operandsOf(call.args).find((arg) => !/^(?:\d+$|[A-Z]+$|[/.~])/.test(arg)) ?? ''
      return isOwnAddress(host) ? call.changing() : sending(call)
    },
  ),
  // The name that they look up goes from server to server.
  ...forAll(['ping', 'dig', 'nslookup', 'host'], ({ args, changing }) =>
    args.some(isFilledIn) ? [{ effect: 'leaves' }] : changing(),
  ),
  ...forAll(['psql', 'mysql', 'mariadb', 'mongosh', 'redis-cli'], databaseEffects),
  ...forAll(['mail', 'mailx', 'sendmail', 'mutt', 'ngrok', 'cloudflared', 'transfer', 'localtunnel'], sending),
  ...forAll(['surge', 'gh-pages', 'np', 'semantic-release', 'release-it'], sending),
  ...forAll(['apt', 'apt-get', 'dnf', 'yum', 'pacman', 'zypper', 'apk', 'snap', 'flatpak', 'brew', 'port'], managing),
  ...forAll(['choco', 'winget', 'scoop', 'systemctl', 'launchctl', 'service', 'defaults', 'crontab'], managing),
  ...forAll(['sudo', 'doas', 'su', 'pkexec', 'mount', 'umount', 'useradd', 'usermod', 'passwd'], outside),
  // By their names they also end what somebody else has started.
  ...forAll(['killall', 'pkill'], outside),
  // `kill -9 -1` ends all programs of the person.
  kill: (call) => (call.args.slice(1).includes('-1') ? outside(call) : call.changing()),
  ...forAll(['shutdown', 'reboot', 'osascript', 'pipx', 'rustup', 'at', 'dpkg', 'installer'], outside),
  ...forAll(['aws', 'gcloud', 'gsutil', 'az', 'kubectl', 'helm', 'terraform', 'tofu', 'pulumi', 'doctl'], steering),
  ...forAll(
    ['heroku', 'fly', 'flyctl', 'vercel', 'netlify', 'wrangler', 'firebase', 'supabase', 'rclone', 'railway'],
    steering,
  ),
  ...forAll(['security', 'secret-tool', 'pass', 'op', 'ssh-add', 'keyring'], revealing),
}

function forAll(names: readonly string[], judge: Judge): Record<string, Judge> {
  return Object.fromEntries(names.map((name) => [name, judge]))
}

/** Installs for all projects, and settings that hold everywhere. */
const global =
  /^(?:(?:npm|pnpm|bun) .*(?: -\w*g\b| --global\b)|yarn global |(?:npm|pnpm|yarn) config (?:set|delete)|(?:cargo|go|gem) install\b|uv tool (?:install|upgrade)|pip3? install .*--user\b|docker \w+ prune\b)/

/** Databases and volumes go with all that is in them. */
const dropping =
  /^(?:docker(?:-compose| compose) .*\bdown .*(?:-v\b|--volumes)|docker volume rm|dropdb |prisma (?:migrate reset|db push .*--force-reset)|(?:rails|rake) db:(?:drop|reset)|php artisan (?:migrate:(?:fresh|refresh|reset)|db:wipe)|python3? manage\.py flush)/

/** What of any program sends something away. Behind a colon stands to where, or a variant. */
const leaving = /^((?:un)?publish|deploy|release|apply|push|upload)(?:[:_-]|$)/
const orders: Readonly<Record<string, Verb>> = {
  publish: 'publish',
  deploy: 'deploy',
  release: 'release',
  upload: 'upload',
}
/** Their arguments choose tests. */
const testing = /test|jest|mocha|cypress|playwright/

/** Of a program without a judge of its own: it changes the folder in which it runs, and what else its words tell. */
function usualEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, changing, name } = call
  const line = [name, ...args].join(' ').slice(0, 300)
  if (dropping.test(line)) return [...changing(), { effect: 'loses' }]
  if (global.test(line)) return [{ effect: 'changesOutside' }]
  const written = valuesOf(args, '-o', '--output', '--out', '--outfile', '--outDir', '--out-dir', '--prefix', '-C')
  const mounted = ['docker', 'podman', 'nerdctl'].includes(name) ? mountedEffects(call) : []
  return [...changing(), ...written.flatMap((place) => changing(place)), ...mounted, ...sendingEffects(call)]
}

/** Of `npm publish`, `make deploy` or `docker build --push`. */
function sendingEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, isPlain, name } = call
  if (args.includes('--push')) return [{ effect: 'leaves' }]
  const words = operandsOf(args.slice(0, args.includes('--') ? args.indexOf('--') : 6)).slice(0, 3)
  const sent = words.findIndex((word) => leaving.test(word))
  // `npm run` keeps for itself what stands before a `--`: the script doesn't hear of a dry run.
  const told = name === 'npm' && words[0]?.startsWith('run') ? args.slice(args.indexOf('--') + 1 || args.length) : args
  if (sent < 0 || isDryRun({ args: told }) || [name, ...words.slice(0, sent)].some((word) => testing.test(word)))
    return []
  const [, word = ''] = leaving.exec(words[sent]!) ?? []
  const verb = isPlain && !args.some((arg) => /:\/\/|@.*:/.test(arg)) ? orders[word] : undefined
  return [{ effect: 'leaves', ...(verb && { verb }) }]
}

function findEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, changing, looking, starting } = call
  const firstTest = args.findIndex((arg) => /^[-(!]/.test(arg) && !/^-[HLPO]/.test(arg))
  const starts = args.slice(0, firstTest < 0 ? undefined : firstTest).filter((arg) => !arg.startsWith('-'))
  const folders = starts.length > 0 ? starts : ['.']
  // Behind a `!` stands what it spares.
  const isWanted = (arg: string, index: number) => /^-i?name$/.test(arg) && !/^(?:!|-not)$/.test(args[index - 1] ?? '')
  const sparesGroup = args.some((arg, index) => arg === '(' && /^(?:!|-not)$/.test(args[index - 1] ?? ''))
  const names = sparesGroup ? [] : args.flatMap((arg, index) => (isWanted(arg, index) ? (args[index + 1] ?? []) : []))
  const found = folders.flatMap((folder) => (names.length > 0 ? names.map((name) => `${folder}/**/${name}`) : folder))
  const effects: JudgedEffect[] = folders.flatMap((folder) => [...looking(folder)])
  if (args.some((arg) => arg === '-L' || arg === '-follow')) effects.push({ effect: 'looksOutside' })
  for (const [index, arg] of args.entries()) {
    if (arg === '-delete') effects.push(...(names.length > 0 ? deleting(call, found) : sweeping(deleting(call, found))))
    if (/^-f(?:print|ls)/.test(arg)) effects.push(...changing(args[index + 1]))
    if (!/^-(?:exec|ok)(?:dir)?$/.test(arg)) continue
    const end = args.findIndex((each, place) => place > index && (each === ';' || each === '+'))
    const words = args.slice(index + 1, end < 0 ? undefined : end)
    effects.push(...starting(words.flatMap((word) => (word === '{}' ? found : word.replaceAll('{}', folders[0]!)))))
    // Keys among them, too.
    if (names.length === 0) effects.push(...folders.flatMap((folder) => looking(`${folder}/**/*`)))
  }
  return [{ effect: 'looks' }, ...effects]
}

function tarEffects({ args, changing }: ProgramCall): readonly JudgedEffect[] {
  const [mode = ''] = args
  const isList = /^-?\w*t/.test(mode) || args.includes('--list')
  if (isList) return changing()
  const isExtraction = /^-?\w*x/.test(mode) || hasOption(args, 'x', 'extract', 'get')
  const folders = valuesOf(args, '-C', '--directory')
  if (isExtraction) return folders.length > 0 ? folders.flatMap((folder) => changing(folder)) : changing()
  const archive = args[args.findIndex((arg) => /^-?\w*f$/.test(arg)) + 1]
  return changing(archive)
}

/** Folders of this computer that a container gets. Names without a path are volumes of its own. */
function mountedEffects({ args, changing, looking }: ProgramCall): readonly JudgedEffect[] {
  const mounts = valuesOf(args, '-v', '--volume', '--mount').flatMap((mount) => {
    const source = /(?:^|,)(?:source|src)=([^,]*)/.exec(mount)?.[1] ?? mount.split(':')[0]!
    if (!/[/~.]/.test(source)) return []
    return /[:,](?:ro|readonly)\b/.test(mount) ? looking(source) : changing(source)
  })
  return args.includes('--privileged') ? [...mounts, { effect: 'changesOutside' }] : mounts
}

const namesHost = (arg: string) => /^(?:\w+:\/\/|[\w.@-]+::?(?!\\))/.test(arg) && !/^\w:[\\/]/.test(arg)

/** A server elsewhere may be the one that people use. */
function databaseEffects({ args, changing }: ProgramCall): readonly JudgedEffect[] {
  const isDropping = /\bdrop\s+(?:database|schema)\b|\bflush(?:all|db)\b|\bdropDatabase\b/i.test(args.join(' '))
  const servers = [...args.filter((arg) => /^[\w+]+:\/\//.test(arg)), ...valuesOf(args, '-h', '--host')]
  return servers.some((server) => !isOwnAddress(server) && !/^(?:\/|\w+:\/\/\/)/.test(server))
    ? [{ effect: 'leaves' }]
    : [...changing(), ...(isDropping ? [{ effect: 'loses' } as const] : [])]
}

function githubEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, changing, isPlain } = call
  const [area = '', action = ''] = operandsOf(args)
  if (area === 'auth' && (action === 'token' || hasOption(args, 't', 'show-token'))) return [{ effect: 'private' }]
  if (area === 'api') {
    const sends = hasOption(args, 'XfF', 'method', 'field', 'raw-field', 'input')
    return sends ? [{ effect: 'leaves' }] : changing()
  }
  if (/^(?:|list|view|status|diff|checks|checkout|clone|download|watch|search|browse|token)$/.test(action))
    return changing()
  if (['auth', 'config', 'extension', 'alias', 'search', 'status', 'browse'].includes(area)) return changing()
  const isOpening = area === 'pr' && action === 'create' && isPlain
  return [{ effect: 'leaves', ...(isOpening && { verb: 'open-pull-request' }) }]
}
