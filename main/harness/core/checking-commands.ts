import { type CommandEnd, commandsIn, exitCodesIn } from './command-end.ts'
import type { HarnessSessionState } from './harness-session.ts'
import { isWritingShellCommand } from './tool-calls.ts'
import type { CheckOutcome } from './turn-receipts.ts'

/** They change nothing, and show nothing of whether the work is right. */
const looking =
  /^(?:(?:ls|cat|nl|od|head|tail|wc|pwd|cd|pushd|popd|e?grep|fgrep|rg|find|fd|tree|file|stat|du|df|which|type|whereis|env|printenv|echo|printf|true|test|\[|date|whoami|uname|ps|sleep|less|more|diff|cmp|sort|uniq|cut|tr|awk|sed|jq|tee|xxd|basename|dirname|realpath|readlink)(?=\s|$)|git (?:status|log|diff|show|blame|rev-parse|ls-files|grep|describe|reflog)\b)/
/** They change something, and show no more. */
const preparing =
  /^(?:(?:git|mkdir|mktemp|rm|cp|mv|ln|touch|chmod|kill|pkill|export|set|source|\.|apt|apt-get|brew|(?:\.{0,2}\/)*configure|(?:python[\d.]* -m |uv )?pip3?|pipx)(?=\s|$)|(?:npm|pnpm|yarn|bun|cargo|go|gem|bundle|uv|poetry|composer) (?:install|ci|i|add|remove|get|update|sync|fetch|mod)\b|(?:bundle|yarn)(?= -|$))/
/** `ruff format tests` names a folder, and `pytest mypy.py` a file. */
const linting =
  /^(?:(?:npx|bunx|yarn|pnpm(?: exec)?|(?:uv|poetry) run|bundle exec|python[\d.]* -m) )?(?:\S*\/)?(?:tsc|eslint|biome|prettier|stylelint|ruff|black|isort|flake8|pylint|mypy|pyright|rubocop|clang-tidy|cargo (?:clippy|fmt)|go vet)(?=\s|$)/
/** Of these, what only puts the text in order. */
const formatting = /(?:^|[\s/])(?:black|isort|(?:ruff|biome) format|cargo fmt|prettier (?:-w|--write))(?=\s|$)/
/** `gradlew build -x test`, `mvn test-compile`, `cargo test --no-run` */
const withoutTests = / (?:-x|--exclude-task) \S+|\btest-compile\b|^cargo test(?= .*--no-run\b)| -D\S*\bskip\b\S*/g
const testing = /\b(?:tests?|specs?|pytest|nextest|jest|vitest|mocha|ava|rspec|phpunit|ctest|tox|nox)\b/i
const checking =
  /\b(?:check|verify|validate|lint|build|compile|make|tsc|typecheck|eslint|biome|prettier|ruff|mypy|pyright|clippy|vet|gradlew?|mvnw?)\b/i

/** `python3 -c "open('test.csv')"`: what such code does, its words don't tell. */
const code = /(?:^|[\s/])(?:python[\d.]*|node|deno|bun|tsx|perl|ruby|php|(?:ba|z)?sh)(?: -\S+)*? -\w*[cepr] ?['"$]/
/** `cat <<EOF > a.test.js` and `tee a.test.js <<EOF` */
const typingFile = /<<.*(?:>|\btee\b)|(?:>|\btee\b).*<</

type Purpose = 'look' | 'prepare' | 'test' | 'check' | 'unclear'

function purposeOf(command: string): Purpose {
  if (looking.test(command)) return 'look'
  if (preparing.test(command)) return 'prepare'
  if (code.test(command)) return 'unclear'
  if (linting.test(command)) return formatting.test(command) ? 'prepare' : 'check'
  if (testing.test(command.replace(withoutTests, ''))) return 'test'
  return checking.test(command) ? 'check' : 'unclear'
}

/** `npm run build:watch`, `mvn spring-boot:run` */
const serving =
  /(?:^|[\s:]|\s--?)(?:serve|server|start|dev|watch|up)(?=[\s:=]|$)|^(?:\S*\/)?(?:make|mvnw?|gradlew?)\s.*(?<=[\s:])(?:run|bootRun)\b/i
const following = /^tail\s.*(?<=\s)-\w*f/
/** Parts of a project may be called so, too: `cargo build -p server`, `gradlew :server:build`. */
const partNames = /\s(?:-C|-pl?|--(?:bin|package|projects|target))[ =]\S+/g
const partsOfGradle = /(?<=[\s:])[\w-]*:/g
/** Many go on watching when they are done. */
const watchingTests = /^(?:npm|npx|pnpm|yarn|ng)\s/

/** Whether a command line works for a while and then ends, as builds do: it may take its time. */
export function endsByItself(line: string): boolean {
  const parts = commandsIn(line).map((command) => ({ command, purpose: purposeOf(command) }))
  return parts.some(({ purpose }) => purpose !== 'look') && !parts.some(mayGoOn)
}

function mayGoOn({ command, purpose }: { readonly command: string; readonly purpose: Purpose }): boolean {
  if (purpose === 'look') return following.test(command)
  if (purpose === 'prepare') return false
  if (purpose === 'unclear') return true
  const named = command.replace(partNames, '')
  const order = /\bgradlew? /.test(named) ? named.replace(partsOfGradle, '') : named
  return serving.test(order) || (purpose === 'test' && watchingTests.test(command))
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
