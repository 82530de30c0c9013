import { expect, test } from 'vitest'
import { commandsIn, exitCodesIn } from './command-end.ts'

test.each<[line: string, exit: number, pipe: readonly number[] | undefined, code: number | undefined]>([
  ['npm test', 1, undefined, 1],
  ['CI=1 npm test > test.log 2>&1', 0, undefined, 0],
  ['cd app && npm test', 1, undefined, 1],
  ['npm test | tee test.log', 0, [1, 0], 1],
  ['cd app && npm test 2>&1 | tail -5', 0, [0, 0], 0],
  ['npm test | tail -5', 0, undefined, undefined],
  ['FOO="a b" npm test | tail -3', 0, [1, 0], 1],
  [`env FOO=$'it\\'s' npm test # it's slow`, 1, undefined, 1],
  ['npm test | head -5', 0, [141, 0], undefined],
  ['npm test && git push', 0, undefined, 0],
  ['npm test && git push', 1, undefined, undefined],
  ['npm test || true', 0, undefined, undefined],
  ['npm test; echo done', 0, undefined, undefined],
  ['npm test &', 0, undefined, undefined],
  ['(npm test)', 0, undefined, undefined],
  ['npm test -- one.test.ts', 0, undefined, undefined],
  ['echo "npm test; npm test"', 0, undefined, undefined],
  ["cat <<'EOF' > a.test.js && cd app\nit('works'); $(b)\nEOF\nnpm test", 1, undefined, 1],
  ['cat > a.test.js <<-EOF\nit(1)\n\tEOF\nnpm test | tail', 0, [1, 0], 1],
  ['cat > a <<EOF\n$(npm test)\nEOF\nnpm test', 0, undefined, 0],
  ["bash <<'EOF'\nnpm test\nEOF", 0, undefined, undefined],
])('"%s" with %s, %j: the tests ended with %s', (line, exit, pipe, code) => {
  expect(exitCodesIn(line, { exit, pipe })('npm test')).toBe(code)
})

test('what a shell reads as if it were typed is no command of the line', () => {
  expect(['bash', 'sh < a.sh', "bash <<'END'\nnpm test\nEND"].flatMap(commandsIn)).toEqual(['bash', 'sh', 'bash'])
})

test('a check may be a line itself', () => {
  const check = 'npm run build; grep -q ready dist/log'
  expect(exitCodesIn(check, { exit: 1 })(check)).toBe(1)
  expect(exitCodesIn(`cd app && ${check}`, { exit: 0 })(check)).toBe(0)
  expect(exitCodesIn('cd app && npm test | tail', { exit: 0, pipe: [1, 0] })('cd app && npm test')).toBe(1)
  expect(exitCodesIn('cd lib && npm test | tail', { exit: 0, pipe: [0, 0] })('cd app && npm test')).toBeUndefined()
  expect(exitCodesIn('npm test | tail', { exit: 0 })('npm test | tail')).toBeUndefined()
  expect(exitCodesIn('for a in b; do false; done', { exit: 1 })('for a in b; do false; done')).toBe(1)
})

test('a command of a line is found in it again, whatever its message holds', () => {
  const commit = `git commit -m "$(cat <<'EOF'\nIt's done\nEOF\n)"`
  const line = `ROOT="$(pwd)" && ${commit}`
  expect(commandsIn(line)).toEqual(['pwd', commit])
  expect(exitCodesIn(line, { exit: 1 })(commit)).toBe(1)
})
