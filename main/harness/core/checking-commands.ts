import { type CommandEnd, commandsIn, exitCodesIn } from './command-end.ts'
import type { HarnessSessionState } from './harness-session.ts'
import { isWritingShellCommand } from './tool-calls.ts'
import type { CheckOutcome } from './turn-receipts.ts'

/** They change nothing, and show nothing of whether the work is right. */
const looking =
  /^(?:(?:ls|cat|nl|od|head|tail|wc|pwd|cd|e?grep|fgrep|rg|find|fd|tree|file|stat|du|df|which|type|whereis|env|printenv|echo|printf|true|test|\[|date|whoami|uname|ps|sleep|less|more|diff|cmp|sort|uniq|cut|tr|awk|sed|jq|tee|xxd|basename|dirname|realpath|readlink)(?=\s|$)|git (?:status|log|diff|show|blame|rev-parse|ls-files|grep|describe|reflog)\b)/
/** They change something, and show no more. */
const preparing =
  /^(?:(?:git|mkdir|rm|cp|mv|ln|touch|chmod|kill|pkill|export|set|source|apt|apt-get|brew|pip3?)(?=\s|$)|(?:npm|pnpm|yarn|bun|cargo|go|gem|bundle|uv|poetry) (?:install|ci|i|add|remove|get|update)\b)/
const testing = /\b(?:tests?|specs?|pytest|jest|vitest|mocha|ava|rspec|phpunit|ctest|tox|nox)\b/i
const checking =
  /\b(?:check|verify|validate|lint|build|compile|make|tsc|typecheck|eslint|biome|prettier|ruff|mypy|pyright|clippy|vet|gradlew?|mvn)\b/i

/** `python3 -c "open('test.csv')"`: what such code does, its words don't tell. */
const code = /(?:^|[\s/])(?:python[\d.]*|node|deno|bun|tsx|perl|ruby|php|(?:ba|z)?sh)(?: -\S+)*? -\w*[cepr] ?['"$]/
/** `cat <<EOF > a.test.js` and `tee a.test.js <<EOF` */
const typingFile = /<<.*(?:>|\btee\b)|(?:>|\btee\b).*<</

type Purpose = 'look' | 'prepare' | 'test' | 'check' | 'unclear'

function purposeOf(command: string): Purpose {
  if (looking.test(command)) return 'look'
  if (preparing.test(command)) return 'prepare'
  if (code.test(command)) return 'unclear'
  if (testing.test(command)) return 'test'
  return checking.test(command) ? 'check' : 'unclear'
}

/** Whether things may be different after a command. Tests leave them as they are, at most with a new log. */
export function mayChangeThings(line: string): boolean {
  if (typingFile.test(line)) return true
  const commands = commandsIn(line).map(purposeOf)
  if (commands.includes('test')) return commands.some((purpose) => purpose !== 'test' && purpose !== 'look')
  return isWritingShellCommand(line) || commands.some((purpose) => purpose !== 'look')
}

/**
 * What an ended command line says of the work; undefined when nothing in it can say anything. Each check counts by the
 * exit code of its own part: `npm test | tail` goes well whatever the tests say.
 */
export function checkOf(line: string, end: CommandEnd): CheckOutcome | undefined {
  const commands = commandsIn(line)
  const last = commands.at(-1)
  const exitCodeOf = exitCodesIn(line, end)
  const outcomes = commands.flatMap((command): CheckOutcome[] => {
    const purpose = purposeOf(command)
    if (purpose === 'look' || purpose === 'prepare') return []
    if (purpose === 'unclear') return ['unknown']
    const exit = exitCodeOf(command)
    if (exit === 0) return ['passed']
    // When a line fails, what stands at its end has failed or never run.
    const hasFailed = exit !== undefined || (end.exit !== 0 && command === last)
    // Tests may pass where the linter finds something.
    return [hasFailed && purpose === 'test' ? 'failed' : 'unknown']
  })
  return (['failed', 'unknown', 'passed'] as const).find((outcome) => outcomes.includes(outcome))
}

/** Notes what a command has said of the work. `editEpoch` is that of its start. */
export function noteCheck(
  state: Pick<HarnessSessionState, 'lastCheck' | 'editEpoch'>,
  line: string,
  end: CommandEnd,
  editEpoch = state.editEpoch,
): void {
  const outcome = checkOf(line, end)
  if (!outcome) return
  const known = state.lastCheck?.editEpoch === editEpoch ? state.lastCheck.outcome : undefined
  // Other checks don't mend tests that fail, and what says nothing takes nothing back.
  const isTest = commandsIn(line).some((command) => purposeOf(command) === 'test')
  if ((known === 'failed' && !isTest) || (known === 'passed' && outcome === 'unknown')) return
  state.lastCheck = { outcome, editEpoch }
}

/** For the first change after a check: whatever the agent claims later, it has read this. */
export function tellOutdatedCheck(state: Pick<HarnessSessionState, 'lastCheck' | 'editEpoch'>): readonly string[] {
  const { editEpoch, lastCheck } = state
  if (!lastCheck || lastCheck.editEpoch >= editEpoch || lastCheck.isToldOutdated) return []
  if (lastCheck.outcome === 'unknown') return []
  state.lastCheck = { ...lastCheck, isToldOutdated: true }
  return [`[The last check ${lastCheck.outcome}, but before this change.]`]
}
