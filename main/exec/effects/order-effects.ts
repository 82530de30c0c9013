import { containerPrograms } from './container-effects.ts'
import { isElsewhere, serversIn } from './database-effects.ts'
import type { JudgedEffect, Verb } from './judged-effect.ts'
import { clouds, listens, localPrograms, type Meaning, makers, meanings, verbFirst } from './order-words.ts'
import { isKnown } from './plain-readers.ts'
import {
  beforeDashes,
  isDryRun,
  isOwnAddress,
  operandsOf,
  type ProgramCall,
  valuesBehind,
  valuesOf,
  withoutNotes,
} from './program-call.ts'
import { runsCode } from './script-effects.ts'

const sends: JudgedEffect = { effect: 'leaves' }
const changes: JudgedEffect = { effect: 'leaves', reason: 'It may change or end something outside the project.' }

/**
 * What a program does elsewhere. The first word that orders or asks something tells it: what stands behind that is a name.
 * - One that works here does so when told to send: `make deploy`.
 * - One that works elsewhere does, unless it only looks or prepares: `kubectl get pods`.
 * - Any other does when told to send or end something, or given SQL that changes data: `crm contact delete 7`.
 */
export function orderEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, name } = call
  const isSecret =
    clouds.has(name) &&
    (args.slice(0, 4).some((arg) => secretThings.test(arg)) || secretLine.test([name, ...args].join(' ')))
  return [...(isSecret ? [{ effect: 'private' } as const] : []), ...(isOnlyTried(call) ? [] : ordered(call))]
}
const secretThings = /secret|token|credential|password|keyvault|^--raw$/i
/** What these tell holds keys as a rule. */
const secretLine =
  /^(?:vault .*\b(?:get|read)|heroku config(?::get)?|railway variables|rclone config (?:dump|show)|aws ssm .*--with-decryption)\b/

/** `npm run` keeps for itself what stands before a `--`: the script doesn't hear of a dry run. */
function isOnlyTried({ args, name }: ProgramCall): boolean {
  const isScript = name === 'npm' && operandsOf(args)[0]?.startsWith('run')
  return isDryRun({ args: isScript ? args.slice(args.indexOf('--') + 1 || args.length) : args })
}

function ordered(call: ProgramCall): readonly JudgedEffect[] {
  const { args, isOfProject, name } = call
  // `wrangler d1 execute a --local`
  if (args.includes('--local') || valuesOf(args, '--endpoint-url').some(isOwnAddress)) return []
  if (args.some((arg) => sendingOption.test(arg)) || sendingLine.test([name, ...args].join(' '))) return [sends]
  if (clouds.has(name) || isGivenServer(call)) return orderedElsewhere(call)
  const isLocal = isOfProject || localPrograms.has(name) || runsCode(name) || /\.(?:bat|cmd|\d+)$/.test(name)
  if (!isLocal && withoutNotes(args).some((arg) => changingStatement.test(arg))) return [changes]
  const word = isLocal ? sendingWord(call) : tellingWord(call)
  if (!word || [name, ...operandsOf(args.slice(0, word.index))].some((each) => stayingHere.test(each))) return []
  if (word.meaning === 'ends') return args.includes('--help') ? [] : [changes]
  return word.meaning === 'sends' ? [{ ...sends, ...verbOf(call, word.text) }] : []
}
const sendingOption =
  /^(?:--(?:push|upload-(?:app|package))|\+run_app_build|[-/]+p(?:roperty)?:(?:PublishProfile|ContainerRegistry)=.*)$/
/** There a commit goes to the server. */
const sendingLine =
  /^p?npm (?:access|dist-tag|org|owner|team) (?:add|create|destroy|grant|revoke|rm|set)|^(?:svn (?:ci|commit|import|(?:un)?lock)|p4 (?:obliterate|shelve|submit))\b|^svn (?:copy|cp|delete|mkdir|move|mv|rm) .*:\/\/|^mix hex\.publish\b/
const changingStatement =
  /^(?:--?[\w-]+=)?\s*(?:insert\s+into|update\s+\S+\s+set|delete\s+from|drop\s+(?:table|database|schema|view)|truncate|alter\s+table|merge\s+into)\s/i
/** Their arguments choose tests, or what happens to the project's own database or devices. */
const stayingHere = /test|jest|mocha|cypress|playwright|prisma|drizzle|simctl|arduino|^(?:cmake|meson)$/

/** What the person may have ordered by it: `deploy:prod`, unless it says to where. */
function verbOf({ args, isPlain }: ProgramCall, word: string): Pick<JudgedEffect, 'verb'> {
  const verb = /^(publish|deploy|release|upload)(?:[:_-]|$)/.exec(word)?.[1] as Verb | undefined
  return verb && isPlain && !args.some((arg) => /:\/\/|@.*:/.test(arg)) ? { verb } : {}
}

function orderedElsewhere(call: ProgramCall): readonly JudgedEffect[] {
  const { args, name } = call
  const { meaning } = tellingWord(call) ?? {}
  const goal = placeOfFetched(args)
  if (goal !== undefined) return call.replacing(goal)
  // `kubectl exec web -- ls`
  const isLooking = args.includes('exec') && args.includes('--') && isKnown(args.slice(args.indexOf('--') + 1))
  if (meaning === 'looks' || meaning === 'prepares' || isLooking || onlyLooks.test(name)) return []
  if (args.some((arg) => onlyTells.test(arg))) return []
  if (name === 'supabase' && /^(?:st(?:art|op)|migration new)\b/.test(args.join(' '))) return []
  const [first = name === 'vercel' ? 'deploy' : ''] = operandsOf(args)
  const isCovered = name === 'fastlane' || (clouds.has(name) && first === 'deploy')
  const { verb } = isCovered ? verbOf(call, first) : {}
  return [verb ? { ...sends, verb } : meaning === 'sends' ? sends : changes]
}
/** `aws s3 cp s3://a/b .` brings something here. A mirror would also delete what is only here. */
function placeOfFetched(args: readonly string[]): string | undefined {
  const order = args.findIndex((arg) => /^(?:cp|copy|copyto|get|download|sync)$/.test(arg))
  const source = args.findIndex((arg, index) => index > order && /^[\w-]{2,}:/.test(arg))
  const goal = source < 0 ? undefined : args[source + 1]
  const isMirror = args[0] === 'sync' || args.some((arg) => arg.startsWith('--delete'))
  return order >= 0 && !isMirror && goal && !/^-|^[\w-]{2,}:/.test(goal) ? goal : undefined
}

/** Programs whose own name says it: `pg_dump`. */
const onlyLooks = /_sub$|dump|grep|isready|nmap|ping|scan(?!cel)|search|show|stat|trace|wait/
/** `vault server -dev` and `supabase start` work here. */
const onlyTells = /^--(?:help|version|check|list.*|syntax-check)$|^-dev$/

/** `-h a.test`, `host=a.test`, `--dbname=postgres://…`, `--target prod`. By `-h` others ask for help. */
function isGivenServer({ args, name }: ProgramCall): boolean {
  if (containerPrograms.includes(name) || listens.test(name)) return false
  // What stands behind `--` is for the script of `npm run`.
  const own = beforeDashes(args)
  // `wp @prod post list`
  if (/^@(?!dev|local|self)[\w.-]+$/.test(own[0] ?? '')) return true
  const others = localPrograms.has(name)
    ? valuesBehind(own, /^--ssh$/)
    : [
        ...valuesBehind(own, serverOption),
        ...valuesOf(own, '-a', '-r', '-s').filter(isServerForSure),
        // `borg create ssh://me@nas.test/backups::today .`
        ...own.filter((arg) => /^(?:ldaps?|sftp|smb|ssh):\/\//.test(arg)),
      ]
  const servers = [...valuesOf(own, '-h', '--host'), ...others].map(withoutKind).filter(isAddress)
  const isLive = valuesOf(own, '--target').some((target) => /^(?:prod|live|stag)/.test(target))
  return isLive || [...serversIn(own), ...servers].some(isElsewhere)
}
/** With `--listen-address` a program says where others find it. */
const serverOption = /^(?:-H|--?(?!-?(?:bind|listen))[\w-]*(?:address|broker|endpoint|repo|server|ssh))$/
/** Behind these letters a web address is mostly one to fetch, and a name with dots a file or a part of a genome. */
const isServerForSure = (text: string) =>
  /^(?!https?:)(?:[a-z]\w+:|[\w.-]+@.+:|(?:[\d.]+|[\w.-]+\.[a-z]+):\d+$)/.test(text)
/** `s3:https://a.test/b` */
const withoutKind = (text: string) => text.replace(/^\w+:(?=\w+:\/\/)/, '')
/** `https://a.test/b`, `sftp:me@nas:/b`, `me@a.test`, `a.test:80` */
const isAddress = (text: string) =>
  /^(?:[a-z]\w+:(?:\/\/|[\w-]+:\D|[\w:@-]*[.@])|[\w.-]+@[\w-]+|[\w-]+(?:\.[\w-]+)+(?::\d+)?$)/.test(text) &&
  !fileEnding.test(text)
const fileEnding = /^[^:]*\.(?:conf|csv|html?|[jt]sx?|json|log|md|py|sql|txt|ya?ml)$/i

interface Word {
  readonly text: string
  /** Among the arguments. */
  readonly index: number
  readonly meaning?: Meaning
  /** What the option before it wants, perhaps. */
  readonly isValue: boolean
}

const isOrder = (meaning?: Meaning) => meaning === 'sends' || meaning === 'ends' || meaning === 'changes'

/** The first word that orders or asks. One that only prepares may as well be a name, unless it is the first of all. */
function tellingWord(call: ProgramCall): Word | undefined {
  const words = wordsIn(call)
  const first = words.find(({ isValue }) => !isValue)
  return words.find((word, index) => {
    if (word.meaning === 'prepares') return word === first
    const isSubject = subjects.test(word.text) && !verbFirst.has(call.name) && isOrder(words[index + 1]?.meaning)
    return word.meaning === 'looks' ? !word.isValue && !isSubject : word.meaning
  })
}
/** Something is done to them in `logs delete`. */
const subjects = /^(?:events?|history|logs?|status|versions?)$/

/** `make help deploy` does both, while `npm install release-it` only fetches something of that name. */
function sendingWord(call: ProgramCall): Word | undefined {
  const words = wordsIn(call)
  const isFetching =
    !makers.has(call.name) && /^(?:i|install|add|remove|uninstall|why|view|info)$/.test(words[0]?.text ?? '')
  if (isFetching) return
  const first = words.findIndex(({ isValue }) => !isValue)
  const orders = verbFirst.has(call.name) ? words.slice(first, first + 1) : words
  return orders.find(({ meaning }) => meaning === 'sends')
}

const mostWords = 4

/** The first words that may order something: no files, and no plain names. */
function wordsIn({ args, name }: ProgramCall): readonly Word[] {
  return beforeDashes(args)
    .flatMap((text, index) => {
      const option = args[index - 1] ?? ''
      const isName = namingOption.test(option)
        ? !makers.has(name)
        : /^-[CP]$/.test(option) || (clouds.has(name) && /^-[an]$/.test(option))
      if (!/^:?[a-z][\w:-]*$/i.test(text) || isName || kinds.test(`${name} ${text}`)) return []
      const meaning = meaningOf(text)
      const isValue = /^-./.test(option) && !standsAlone.test(option)
      return { text, index, isValue, ...(meaning && { meaning }) }
    })
    .slice(0, mostWords)
}
/** What stands behind them is a name for sure. */
const namingOption =
  /^--(?:branch|cluster|config\w*|context|env\w*|filter|format|label|message|mode|name|namespace|org|output|profile|project|region|tag|target|title|variant|zone)$/
const standsAlone = /^(?:-[Dvqy]|--(?:debug|verbose|quiet|json|yes|no-.*)|.*=.*)$/
/** They only say what it is about: `functions serve`. Some parts of clouds are called like an order. */
const kinds = new RegExp(
  `^(?:${[
    String.raw`\S+ (?:functions|pages|dependency|db|auth|bicep|artisan|ios|android|mac)`,
    'gcloud (?:run|deploy)',
    'aws (?:deploy|events)',
    'dotnet publish|mix release', // into a folder of the project
    'wp (?:comment|post)',
    '(?:docker|podman|nerdctl) (?:artifact|compose|image|manifest|model|plugin|stack)',
  ].join('|')})$`,
)

/** Of `deploy:prod` and `publishReleaseBundle`. In `apps:delete` the last part tells it, in `build:release` the first. */
function meaningOf(word: string): Meaning | undefined {
  const parts = word.replace(/(?<=[a-z])(?=[A-Z])/g, '-').split(':')
  const staysHere = parts.some((part) => /(?:^|-)local(?:-|$)|^(?:db|database|schema|spotless)$/i.test(part))
  const told = staysHere ? [] : parts.map(meaningOfPart)
  return told.find((meaning) => meaning && meaning !== 'looks') ?? told.find(Boolean)
}

/** `delete-all` orders something, while `status-page` is a name. */
function meaningOfPart(part: string): Meaning | undefined {
  const [order = ''] = part.split(/[_-]/, 1)
  const meaning = meanings.get(order)
  return part === order || isOrder(meaning) ? meaning : asksFor.test(part) ? 'looks' : undefined
}
const asksFor = /^(?:port-forward$|(?:batch-)?(?:get|list|describe|head|search|filter|validate|current)-)/
