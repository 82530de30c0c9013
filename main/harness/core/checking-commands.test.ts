/*
 * Pins down what can be told about a shell line from its text, and from how it ended. `checkOf`
 * judges a single run, `noteCheck` carries that judgement across runs and edits, and the other two
 * functions answer whether a line may change things and whether it finishes without being stopped.
 * The tables work in pairs of similar lines with different answers.
 */
import { expect, test } from 'vitest'
import { checkOf, endsByItself, mayChangeThings, noteCheck } from './checking-commands.ts'

// A line without a check gives undefined, and one whose exit code proves nothing gives `unknown`.
// After `npm test | tail` the code 0 is that of `tail`; only the codes of the single stages, `[1,
// 0]`, reveal the failure. If `npm test && git push` ends with 1, the push may be to blame,
// whereas in `npm run build && npm test` either culprit is a failed check. Words in quotes, file
// names and package names don't make a check.
test.each([
  ['npm test', { exit: 0 }, 'passed'],
  ['npm test | tail', { exit: 0, pipe: [1, 0] }, 'failed'],
  ['npm test | tail', { exit: 0 }, 'unknown'],
  ['npm run build && npm test', { exit: 1 }, 'failed'],
  ['npm test && git push', { exit: 1 }, 'unknown'],
  ['npx eslint .', { exit: 1 }, 'unknown'],
  ['./try-it', { exit: 1 }, 'unknown'],
  ['cat test.log | grep fail', { exit: 1 }, undefined],
  ['nl a.ts', { exit: 0 }, undefined],
  ['git commit -m "All tests pass"', { exit: 0 }, undefined],
  ['npm install vitest', { exit: 0 }, undefined],
  [`python3 -c "open('data/test.csv')"`, { exit: 0 }, 'unknown'],
  [`node --no-warnings -p 'require("./test.json").a'`, { exit: 0 }, 'unknown'],
  ['node -r ts-node/register test.ts', { exit: 0 }, 'passed'],
  ['cargo test -p core', { exit: 0 }, 'passed'],
  ["cat <<'EOF' > a.test.js\ntest(1)\nEOF\nnode --test a.test.js", { exit: 1 }, 'failed'],
  ["# Let's see\ncd app && npm test # it's slow", { exit: 0 }, 'passed'],
  ['cd app && (npm test)', { exit: 1 }, 'failed'],
  ['bash -lc "cd \\"my app\\" && npm test"', { exit: 1 }, 'failed'],
  ["sh -c 'npm test | tail'", { exit: 0, pipe: [0] }, 'unknown'],
  ['cd app && for one in a b; do npm test $one; done', { exit: 0 }, 'unknown'],
  ['if npm test; then echo good; else echo bad; fi', { exit: 0 }, 'unknown'],
  ['npm test &', { exit: 0 }, 'unknown'],
  ['cd app && (ls; cat test.txt)', { exit: 0 }, undefined],
  ['. .venv/bin/activate && pytest', { exit: 1 }, 'failed'],
  ['log=$(mktemp) && npm test > "$log"', { exit: 0 }, 'passed'],
  ['python3 -m pip install pytest', { exit: 0 }, undefined],
  ['./gradlew build -x test', { exit: 1 }, 'unknown'],
  ['mvn -q test-compile', { exit: 1 }, 'unknown'],
  ['uv run ruff format tests', { exit: 0 }, undefined],
  ['ruff check tests', { exit: 1 }, 'unknown'],
  ['cargo test --no-run', { exit: 0 }, 'unknown'],
  ['pytest tests/mypy.py', { exit: 1 }, 'failed'],
])('"%s" that ended with %j: %s', (line, end, outcome) => {
  expect(checkOf(line, end)).toBe(outcome)
})

test('a clean build doesn’t hide that the tests fail, until something was edited', () => {
  const state = { lastCheck: null, editEpoch: 1 }
  noteCheck(state, 'npm test', { exit: 1 })
  // Both runs belong to edit epoch 1, so the passing build must not replace the failed tests.
  noteCheck(state, 'npm run build', { exit: 0 })
  expect(state.lastCheck).toEqual({ outcome: 'failed', editEpoch: 1 })
  // With the files changed, the old failure no longer holds and the build's success may take its
  // place. The failing `curl` after it leaves the state as it is.
  state.editEpoch = 2
  noteCheck(state, 'npm run build', { exit: 0 })
  noteCheck(state, 'curl localhost', { exit: 7 })
  expect(state.lastCheck).toEqual({ outcome: 'passed', editEpoch: 2 })
})

// Saving output with `tee test.log` doesn't count as a change, but a heredoc that `tee` writes to
// a test file does. Commands within parentheses are looked at too.
test.each([
  ['npm test 2>&1 | tee test.log', false],
  ['cat a.txt | sort', false],
  ['git switch main', true],
  ["cat <<'EOF' > a.test.js\ntest(1)\nEOF\nnode --test a.test.js", true],
  ["tee a.test.js <<'EOF'\ntest(1)\nEOF\nnode --test a.test.js", true],
  ['cd app && (git switch main)', true],
  ['npm install', true],
  ['echo a > b', true],
  ['sed -i s/a/b/ c', true],
])('"%s" may change things: %s', (line, may) => {
  expect(mayChangeThings(line)).toBe(may)
})

// One step that may go on spoils the whole line, as `tail -f` does after a build, while `tail -5`
// at the end of a pipe is fine. Flags matter as well: `--watch` turns a build into something
// endless, but `--dev` for an install doesn't.
test.each([
  ['make', true],
  ['cargo build --release 2>&1 | tail -5', true],
  ['cd app && npm ci && npm run build', true],
  ['poetry install --dev && poetry run pytest', true],
  ['cd server && ./configure && make', true],
  ['yarn --frozen-lockfile && yarn build', true],
  ['cargo build -p server', true],
  ['./gradlew :server:build', true],
  ['env CC=clang ./mvnw package', true],
  ['sleep 130', false],
  ['make serve', false],
  ['npm run build -- --watch', false],
  ['mvn spring-boot:run', false],
  ['npm run build && tail -f build.log', false],
  ['cd app && npm test', false],
  ['make && ./server', false],
])('"%s" ends by itself: %s', (line, ends) => {
  expect(endsByItself(line)).toBe(ends)
})
