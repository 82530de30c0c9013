import { containerEffects, containerPrograms } from './container-effects.ts'
import { databaseEffects, databasePrograms, emptiesTables } from './database-effects.ts'
import { databaseOrder } from './database-orders.ts'
import { seeksOwnProgram } from './ended-by-name.ts'
import { deletingWhole, fileJudges, lookingAll } from './file-effects.ts'
import { isFilledIn } from './fillings.ts'
import { namingKeys, tellsNames } from './folder.ts'
import { gitEffects } from './git-effects.ts'
import { effectsOfHanded } from './handed-commands.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { orderEffects } from './order-effects.ts'
import { clouds, localPrograms } from './order-words.ts'
import { isKnown, isReader } from './plain-readers.ts'
import {
  forAll,
  hasOption,
  isDryRun,
  isOwnAddress,
  type Judge,
  operandsOf,
  type ProgramCall,
  sending,
  valuesBehind,
  valuesOf,
  withDashes,
  withoutNotes,
  withoutSought,
} from './program-call.ts'
import { requestEffects } from './request-effects.ts'
import { runsCode } from './script-effects.ts'

/** What a program does with its arguments. */
export function effectsOfProgram(call: ProgramCall): readonly JudgedEffect[] {
  const { args, name } = call
  if (speakers.includes(name)) return [{ effect: 'looks' }]
  if (Object.hasOwn(judges, name)) return judges[name]!(call)
  if (!isReader(name) && !isKnown([name, ...args])) return usualEffects(call)
  const seen = lookingAll({ ...call, args: withoutSought(name, args) })
  return tellsNames(name) ? seen.map((judged) => (judged.effect === 'private' ? namingKeys : judged)) : seen
}

/** Their arguments are text. */
const speakers = [
  ...['echo', 'printf', 'true', 'false', ':', 'exit', 'return', 'wait', 'shift', 'break', 'continue'],
  ...['test', '[', '[[', ']]'],
]

const outside: Judge = () => [{ effect: 'changesOutside' }]
const revealing: Judge = () => [{ effect: 'private' }]
/** Of the environment: all variables, or those that are named. */
const showingVariables: Judge = ({ args, secretVariables }) => {
  const isShown = secretVariables.some((name) => args.length === 0 || args.includes(name))
  return [{ effect: isShown ? 'private' : 'looks' }]
}

const connecting: Judge = (call) => {
  if (greeting.test([call.name, ...call.args].join(' '))) return call.changing()
  // The first argument that is no port, file or method.
  const host = operandsOf(call.args).find((arg) => !/^(?:\d+$|[A-Z]+$|[/.~])/.test(arg)) ?? ''
  return isOwnAddress(host) ? call.changing() : sending(call)
}

/** `ssh -T git@github.com` only asks who one is there. The name of any other computer could carry text. */
const greeting = /^ssh (?:-[Tv]+ )*git@(?:github\.com|gitlab\.com|bitbucket\.org|codeberg\.org)$/

/** Programs that work on the system or for all projects, but for commands that only tell something. */
const managing: Judge = (call) => {
  const { args, changing, name } = call
  if (isKnown([name, ...args])) return lookingAll(call)
  const words = args.filter((arg) => !/^--(?:user|no-pager)$/.test(arg))
  const isAbout = words.length > 1 && subjects.test(`${name} ${words[0]}`)
  const [order = /^mount$|ctl$/.test(name) ? 'list' : ''] = words.slice(isAbout ? 1 : 0)
  return tellsOnly.test(order) ? changing() : [{ effect: 'changesOutside' }]
}
/** What shall be done to them stands behind: `service nginx status`. */
const subjects = /^(?:service |brew services|rustup (?:component|target|toolchain))/
const tellsOnly =
  /^(?:list(?:-.*)?|search|show|info|status|policy|outdated|is-.*|cat|which|-?query|-[lLsSvV]|--list|--status-all|--version|--help)$/

const judges: Readonly<Record<string, Judge>> = {
  git: gitEffects,
  gh: githubEffects,
  glab: githubEffects,
  ...fileJudges,
  curl: requestEffects,
  wget: requestEffects,
  printenv: showingVariables,
  set: (call) => (call.args.length === 0 ? showingVariables(call) : [{ effect: 'looks' }]),
  // Without a dash this letter asks for the environment of programs.
  ps: ({ args }) => [
    { effect: args.some((arg) => /^(?:[axuwlfj]*e[axuwlfj]*|-\w*E)$/.test(arg)) ? 'private' : 'looks' },
  ],
  gpg: ({ args, changing }) => [
    ...changing(),
    ...valuesOf(args, '-o', '--output').flatMap((file) => changing(file)),
    ...(args.some((arg) => arg.startsWith('--export-secret')) ? [{ effect: 'private' } as const] : []),
    ...(args.some((arg) => arg.startsWith('--delete-')) ? [{ effect: 'changesOutside' } as const] : []),
    ...(args.includes('--send-keys') ? [{ effect: 'leaves' } as const] : []),
  ],
  ...forAll(['ssh', 'pssh', 'pdsh', 'ssh-copy-id', 'sftp', 'ftp', 'lftp', 'ncftpput', 'smbclient'], connecting),
  ...forAll(['telnet', 'mosh', 'nc', 'ncat', 'netcat', 'socat', 'http', 'https', 'xh'], connecting),
  // What stands before a domain gets to its server: `dig $(cat a).b.test`.
  ...forAll(['ping', 'dig', 'nslookup', 'host'], ({ args, changing }) =>
    args.some((arg) => isFilledIn(arg) && /\.[a-z][\w.-]*$/i.test(arg)) ? [{ effect: 'leaves' }] : changing(),
  ),
  ...forAll(databasePrograms, databaseEffects),
  ...forAll(
    ['mail', 'mailx', 'sendmail', 'msmtp', 'swaks', 'mutt', 'ngrok', 'cloudflared', 'transfer', 'localtunnel'],
    sending,
  ),
  ...forAll(['surge', 'gh-pages', 'np', 'semantic-release', 'release-it'], (call) =>
    isDryRun(call) ? call.changing() : sending(call),
  ),
  ...forAll(['apt', 'apt-get', 'dnf', 'yum', 'pacman', 'zypper', 'apk', 'snap', 'flatpak', 'brew', 'port'], managing),
  ...forAll(['choco', 'winget', 'scoop', 'reg', 'systemctl', 'launchctl', 'service', 'defaults', 'crontab'], managing),
  ...forAll(['at', 'dpkg', 'mount', 'pipx', 'rustup', 'hostnamectl', 'timedatectl'], managing),
  schtasks: (call) => managing({ ...call, args: withDashes(call.args) }),
  ...forAll(['iptables', 'ufw', 'cupsdisable', 'cupsenable', 'postsuper'], managing),
  ...forAll(['sudo', 'doas', 'su', 'pkexec', 'umount', 'passwd', 'setx'], outside),
  // By their names they also end what somebody else has started.
  killall: outside,
  pkill: (call) => (seeksOwnProgram(call.args, call) ? call.changing() : outside(call)),
  // `kill -9 -1` ends all programs of the person.
  kill: (call) => (call.args.slice(1).includes('-1') ? outside(call) : call.changing()),
  // On Windows, by `/IM` or a filter. In bash the slash is often there twice.
  taskkill: (call) => (call.args.some((arg) => /^(?:-|\/+)(?:im|fi)$/i.test(arg)) ? outside(call) : call.changing()),
  ...forAll(['shutdown', 'reboot', 'osascript', 'installer'], outside),
  // They throw away what was changed, as `git restore` does, but for `p4 revert -a` and `-n`.
  ...forAll(['svn', 'p4'], (call) => {
    const [order, ...files] = operandsOf(call.args)
    const isLosing = (order === 'revert' || order === 'clean') && !hasOption(call.args, 'an')
    const places = order === 'clean' && files.length === 0 ? ['.'] : files
    // `src/...` is all below.
    const lost = isLosing ? places.flatMap((place) => call.deleting(place.replace(/\.{3}$/, '') || '.')) : []
    return [...usualEffects(call), ...lost]
  }),
  ...forAll([...clouds], (call) => [...call.changing(), ...orderEffects(call)]),
  ...forAll(['security', 'secret-tool', 'pass', 'op', 'keyring'], revealing),
  'ssh-add': (call) => (isKnown([call.name, ...call.args]) ? lookingAll : revealing)(call),
  ...forAll(['bw', 'gopass', 'lpass', 'kwallet-query'], revealing),
}

const containers = '(?:docker|podman|nerdctl)'

/** Any line that begins so. */
const linesWith = (...beginnings: readonly string[]) => new RegExp(`^(?:${beginnings.join('|')})`)

/** Installs for all projects, settings that hold everywhere, and what others work with, too. */
const global = linesWith(
  String.raw`(?:npm|pnpm|bun) (?!(?:bin|list|ls|outdated|prefix|root) ).*(?: -\w*g\b| --global\b)`,
  'yarn global ',
  '(?:npm|pnpm|yarn) config (?:set|delete)',
  String.raw`(?:cargo|go|gem) install\b`,
  'uv tool (?:install|upgrade)',
  String.raw`pip3? install .*--user\b`,
  String.raw`${containers} (?:\w+ prune|context (?:use|update|rm)|system reset)\b`,
  String.raw`(?:conda|mamba) (?:env remove|remove .*--all)\b`,
  'tmux kill-server',
  String.raw`(?:poweroff|halt)$|(?:tel)?init \d`,
  'sysctl .*(?:-w|-p|=)',
  'gsettings (?:re)?set',
  // Accounts, disks and servers: `userdel`, `lvremove`, `ldapmodify`
  '(?:group|ldap|lv|ns|pv|snmp|user|vg)(?:add|create|del|extend|mod|passwd|reduce|remove|resize|set|update)',
  String.raw`lpadmin|nmcli .*\b(?:add|delete|disconnect|down|modify|off)\b`,
  String.raw`ip (?:-\S+ )*\w+ (?:add|append|change|del\w*|flush|replace|set)\b`,
  String.raw`ifconfig \S+ \S|if(?:down|up) |wg-quick |firewall-cmd .*--(?:add|panic-on|remove|set)`,
  'mkfs|mkswap|swapoff|blkdiscard|wipefs .*-a',
  '(?:s?fdisk|parted)(?! -l| --list)',
  '(?:cryptsetup|mdadm|tune2fs)(?! -l| --(?:detail|examine|version)| isLuks| luksDump| status)',
)

/** Databases, volumes and machines go with all that is in them. */
const dropping = linesWith(
  String.raw`${containers}(?:-compose| compose) .*\bdown .*(?:-v\b|--volumes)`,
  String.raw`${containers}(?:-compose| compose| container)? rm .*(?<= )(?:-\w*v|--volumes)`,
  `${containers} volume rm`,
  String.raw`(?:dvc gc|pg_dropcluster|vagrant destroy|wp site empty)\b`,
)

/** Of a program without a judge of its own: it changes the folder in which it runs, and what else its words tell. */
function usualEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, changing, input = '', isOfProject, name, replacing } = call
  const words = [name, ...args]
  const isContainer = containerPrograms.includes(name)
  // `docker compose exec web rails db:drop`
  const lines = words
    .slice(0, isContainer ? undefined : 1)
    .map((_, index) => words.slice(index).join(' ').slice(0, 300))
  if (lines.some((line) => dropping.test(line))) return [...changing(), { effect: 'loses' }]
  const order = orderForDatabase(call)
  if (order === 'empties') return [...changing(), { effect: 'loses', isInDatabase: true }]
  if (global.test(lines[0]!)) return [{ effect: 'changesOutside' }]
  const written = onlyNotes.test(lines[0]!) ? [] : [...valuesOf(args, '-o', '-C'), ...valuesBehind(args, writtenOption)]
  // What is built here is built anew.
  const putting = isOfProject || localPrograms.has(name) || runsCode(name) ? changing : replacing
  return [
    ...changing(),
    ...(order ? [{ effect: 'changes', isInDatabase: true } as const] : []),
    ...written.flatMap((place) => putting(place)),
    ...([...withoutNotes(args), input].some(emptiesTables) ? [{ effect: 'loses' } as const] : []),
    ...(args.some((arg) => /^--?delete/.test(arg)) ? deletingWhole(call) : []),
    ...(isContainer ? containerEffects(call) : effectsOfHanded(call)),
    ...orderEffects(call),
  ]
}

/** In a container, what stands before `exec` or `run` is the name of a service: `docker compose logs migrate`. */
function orderForDatabase({ args, isForTests, name }: ProgramCall) {
  if (isForTests || args.some((arg) => /^(?:RAILS|MIX)_ENV=test$/.test(arg))) return
  if (containerPrograms.includes(name)) {
    const start = args.findIndex((arg) => arg === 'exec' || arg === 'run')
    return start < 0 ? undefined : databaseOrder(args.slice(start + 1))
  }
  // There `-m` names a program.
  return databaseOrder([name, ...(runsCode(name) ? args : withoutNotes(args))])
}

/** Where something would be installed by another command: `./configure --prefix=/usr/local`. */
const onlyNotes = /^(?:configure|meson setup) /
/** `--out-dir`, `-keyout`, `-sOutputFile` */
const writtenOption = /^(?:--prefix|--?(?:key|s)?out(?:$|put|file|dir|-).*)$/i

function githubEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, changing, isPlain } = call
  const [area = '', action = ''] = operandsOf(args)
  if (area === 'auth' && (action === 'token' || hasOption(args, 't', 'show-token'))) return [{ effect: 'private' }]
  if (area === 'api') {
    const sends = hasOption(args, 'XfF', 'method', 'field', 'raw-field', 'input')
    const isAsking =
      action === 'graphql'
        ? args.some((arg) => /^query=\s*(?:query\b|\{)/.test(arg)) && !args.some((arg) => /\bmutation\b/.test(arg))
        : valuesOf(args, '-X', '--method').join() === 'GET'
    const isPlain = !args.some((arg) => isFilledIn(arg) || /^--input|=@/.test(arg))
    return sends && !(isAsking && isPlain) ? [{ effect: 'leaves' }] : changing()
  }
  if (/^(?:|list|view|status|diff|checks|checkout|clone|download|watch|search|browse|token)$/.test(action))
    return changing()
  if (['auth', 'config', 'extension', 'alias', 'search', 'status', 'browse'].includes(area)) return changing()
  const isOpening = area === 'pr' && action === 'create' && isPlain
  return [{ effect: 'leaves', ...(isOpening && { verb: 'open-pull-request' }) }]
}
