/*
 * Runs `tokenizeBashLine` on sample prompts and compares the marked pieces and their classes with
 * one joined string.
 */
import { expect, test } from 'vitest'
import { tokenizeBashLine } from './tokenize-bash-line.ts'

test.each([
  ['!ls -la $HOME | grep x', '! bash-prefix, ls bash-cmd, -la bash-flag, $HOME bash-var, | bash-op, grep bash-cmd'],
  ['!FOO=1 make; cd $?', 'FOO bash-var, make bash-cmd, ; bash-op, cd syn-keyword, $? bash-var'],
  ['!echo FOO=1 a#b # why', 'echo syn-keyword, # why syn-comment'],
  ['!git commit -m "a \\" b" && \'c\nd\'', '-m bash-flag, "a \\" b" syn-string, && bash-op, \'c\nd\' syn-string'],
  ['!a\nb\n"c', 'a bash-cmd, b bash-cmd, "c syn-string'],
  ['ls -a', '-a bash-flag'],
])('%j has its colours', (text, expected) => {
  // `slice(3)` drops `vx-`. As `toContain` wants an unbroken run, the third row also shows that
  // `FOO=1` and `a#b` get no token.
  const shown = tokenizeBashLine(text).map((token) => `${text.slice(token.from, token.to)} ${token.class.slice(3)}`)
  expect(shown.join(', ')).toContain(expected)
})
