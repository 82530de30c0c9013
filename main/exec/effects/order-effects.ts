import { containerPrograms } from './container-effects.ts'
import { isElsewhere, serversIn } from './database-effects.ts'
import type { JudgedEffect, Verb } from './judged-effect.ts'
import { clouds, localPrograms, type Meaning, meanings } from './order-words.ts'
import { isKnown } from './plain-readers.ts'
import { isDryRun, operandsOf, type ProgramCall, valuesOf } from './program-call.ts'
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
  const isSecret = clouds.has(name) && args.slice(0, 4).some((arg) => secretThings.test(arg))
  return [...(isSecret ? [{ effect: 'private' } as const] : []), ...(isOnlyTried(call) ? [] : ordered(call))]
}
const secretThings = /secret|token|credential|password|keyvault|^--raw$/i

/** `npm run` keeps for itself what stands before a `--`: the script doesn't hear of a dry run. */
function isOnlyTried({ args, name }: ProgramCall): boolean {
  const isScript = name === 'npm' && operandsOf(args)[0]?.startsWith('run')
  return isDryRun({ args: isScript ? args.slice(args.indexOf('--') + 1 || args.length) : args })
}

function ordered(call: ProgramCall): readonly JudgedEffect[] {
  const { args, isOfProject, name } = call
  if (args.some((arg) => sendingOption.test(arg)) || sendingLine.test([name, ...args].join(' '))) return [sends]
  if (clouds.has(name) || isGivenServer(call)) return orderedElsewhere(call)
  const isLocal = isOfProject || localPrograms.has(name) || runsCode(name) || /\.\w+$/.test(name)
  const isStatement = (arg: string, index: number) =>
    changingStatement.test(arg) && !/^-(?:m|-message)$/.test(args[index - 1] ?? '')
  if (!isLocal && args.some(isStatement)) return [changes]
  const word = isLocal ? sendingWord(call) : tellingWord(call)
  if (!word || [name, ...operandsOf(args.slice(0, word.index))].some((each) => stayingHere.test(each))) return []
  if (word.meaning === 'ends') return args.includes('--help') ? [] : [changes]
  return word.meaning === 'sends' ? [{ ...sends, ...verbOf(call, word.text) }] : []
}
const sendingOption = /^--(?:push|upload-(?:app|package))$/
/** There a commit goes to the server. */
const sendingLine =
  /^p?npm (?:access|dist-tag|org|owner|team) (?:add|create|destroy|grant|revoke|rm|set)|^(?:svn (?:ci|commit|import|(?:un)?lock)|p4 submit)\b|^svn (?:copy|cp|delete|mkdir|move|mv|rm) .*:\/\//
const changingStatement =
  /^(?:--?[\w-]+=)?\s*(?:insert\s+into|update\s+\S+\s+set|delete\s+from|drop\s+(?:table|database|schema|view)|truncate|alter\s+table|merge\s+into)\s/i
/** Their arguments choose tests, or what happens to the project's own database or devices. */
const stayingHere = /test|jest|mocha|cypress|playwright|prisma|drizzle|simctl/

/** What the person may have ordered by it: `deploy:prod`, unless it says to where. */
function verbOf({ args, isPlain }: ProgramCall, word: string): Pick<JudgedEffect, 'verb'> {
  const verb = /^(publish|deploy|release|upload)(?:[:_-]|$)/.exec(word)?.[1] as Verb | undefined
  return verb && isPlain && !args.some((arg) => /:\/\/|@.*:/.test(arg)) ? { verb } : {}
}

function orderedElsewhere(call: ProgramCall): readonly JudgedEffect[] {
  const { args, name } = call
  const { meaning } = tellingWord(call) ?? {}
  // `kubectl exec web -- ls`
  const isLooking = args.includes('exec') && args.includes('--') && isKnown(args.slice(args.indexOf('--') + 1))
  if (meaning === 'looks' || meaning === 'prepares' || isLooking || onlyLooks.test(name)) return []
  if (args.some((arg) => onlyTells.test(arg))) return []
  const [first = name === 'vercel' ? 'deploy' : ''] = operandsOf(args)
  const isCovered = name === 'fastlane' || (clouds.has(name) && first === 'deploy')
  const { verb } = isCovered ? verbOf(call, first) : {}
  return [verb ? { ...sends, verb } : meaning === 'sends' ? sends : changes]
}
/** Programs whose own name says it: `pg_dump`. */
const onlyLooks = /dump|isready|nmap|ping|scan|search|show|stat|trace|wait/
const onlyTells = /^--(?:help|version|check|list.*|syntax-check)$/

/** `-h a.test`, `host=a.test`, `--dbname=postgres://…`, `--target prod`. By `-h` others ask for help. */
function isGivenServer({ args, name }: ProgramCall): boolean {
  if (containerPrograms.includes(name) || listens.test(name)) return false
  // What stands behind `--` is for the script of `npm run`.
  const own = args.includes('--') ? args.slice(0, args.indexOf('--')) : args
  const hosts = valuesOf(own, '-h', '--host').filter((host) => dotted.test(host) && !fileEnding.test(host))
  const isLive = valuesOf(own, '--target').some((target) => /^(?:prod|live|stag)/.test(target))
  return isLive || [...serversIn(own), ...hosts].some(isElsewhere)
}
const dotted = /^[\w@-]+(?:\.[\w-]+)+(?::\d+)?$/
const fileEnding = /\.(?:conf|csv|html?|[jt]sx?|json|log|md|py|sql|txt|ya?ml)$/i
/** They get the name under which others find them. */
const listens = /^(?:vite|next|nuxt|astro|ng|uvicorn|gunicorn|hypercorn|flask|streamlit|jupyter.*|.*serve.*)$/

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
    const isSubject = subjects.test(word.text) && !verbFirst.test(call.name) && isOrder(words[index + 1]?.meaning)
    return word.meaning === 'looks' ? !word.isValue && !isSubject : word.meaning
  })
}
/** Something is done to them in `logs delete`. */
const subjects = /^(?:events?|history|logs?|status|versions?)$/
/** There a name stands behind them: `kubectl logs release-1`. */
const verbFirst = /^(?:kubectl|helm|terraform|tofu|heroku|fly|flyctl|vercel|netlify|railway)$/

/** `make help deploy` does both, while `npm install release-it` only fetches something of that name. */
function sendingWord(call: ProgramCall): Word | undefined {
  const words = wordsIn(call)
  const isFetching =
    !makers.test(call.name) && /^(?:i|install|add|remove|uninstall|why|view|info)$/.test(words[0]?.text ?? '')
  return isFetching ? undefined : words.find(({ meaning }) => meaning === 'sends')
}
/** They get several targets. */
const makers = /^(?:g?make|gradlew?|mvnw?|ant|sbt|ninja|rake|just|task|gulp|grunt|nox|tox|mage|inv(?:oke)?|doit)$/

const mostWords = 4

/** The first words that may order something: no files, and no plain names. */
function wordsIn({ args, name }: ProgramCall): readonly Word[] {
  const end = args.indexOf('--')
  return args
    .slice(0, end < 0 ? undefined : end)
    .flatMap((text, index) => {
      const option = args[index - 1] ?? ''
      const isName = namingOption.test(option) ? !makers.test(name) : clouds.has(name) && /^-[an]$/.test(option)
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
const standsAlone = /^(?:-[vqy]|--(?:debug|verbose|quiet|json|yes|no-.*)|.*=.*)$/
/** They only say what it is about: `functions serve`. Some parts of clouds are called like an order. */
const kinds =
  /^(?:\S+ (?:functions|pages|dependency|db|auth|bicep|artisan|ios|android|mac)|gcloud (?:run|deploy)|aws (?:deploy|events))$/

/** Of `deploy:prod` and `publishReleaseBundle`. In `apps:delete` the last part tells it, in `build:release` the first. */
function meaningOf(word: string): Meaning | undefined {
  const parts = word.replace(/(?<=[a-z])(?=[A-Z])/g, '-').split(':')
  const staysHere = parts.some((part) => /(?:^|-)local(?:-|$)|^(?:db|database|schema)$/i.test(part))
  const told = staysHere ? [] : parts.map(meaningOfPart)
  return told.find((meaning) => meaning && meaning !== 'looks') ?? told.find(Boolean)
}

/** `delete-all` orders something, while `status-page` is a name. */
function meaningOfPart(part: string): Meaning | undefined {
  const [order = ''] = part.split(/[_-]/, 1)
  const meaning = meanings.get(order)
  return part === order || isOrder(meaning) ? meaning : asksFor.test(part) ? 'looks' : undefined
}
const asksFor = /^(?:batch-)?(?:get|list|describe|head|search|filter|validate|current)-/
