/*
 * Checks how code is cut into coloured pieces, both by the tokenizer that minds a language's
 * comments and by the plainer one for samples, and how a path gives a language name.
 */
import { expect, test } from 'vitest'
import { languageForPath, tokenizeCode, tokenizeCodeLine } from './tokenize.ts'

/** The coloured pieces as `kind:text`. */
const colours = (line: string, language?: string) =>
  tokenizeCodeLine(line, language)
    .filter(({ kind }) => kind !== 'plain')
    .map(({ kind, text }) => `${kind}:${text}`)

// A string left open runs to the end of its line, and `2e` gives the number 2, as an exponent
// needs digits. `API` and `T` stay plain for want of a small letter, while `URL` is on the list of
// types.
test.each([
  ['const url = "a//b\\"c" // said', 'ts', ['keyword:const', 'string:"a//b\\"c"', 'comment:// said']],
  ['a /* b */ c /* d', 'src/a.ts', ['comment:/* b */', 'comment:/* d']],
  ["say('it", 'ts', ["string:'it"]],
  ['a#b # c', 'main.py', ['comment:# c']],
  ['# all', 'Dockerfile', ['comment:# all']],
  ["gem 'a' # all", 'api/Gemfile', ["string:'a'", 'comment:# all']],
  ['set(NAME a) # all', 'api/CMakeLists.txt', ['comment:# all']],
  ["fn a<'a>(b: &'a str) // c", 'src/a.rs', ['keyword:fn', 'type:str', 'comment:// c']],
  ["['a', '\\n', '\\'', \"b\"]", 'rust', ["string:'a'", "string:'\\n'", "string:'\\''", 'string:"b"']],
  ['if cat Notes.md; then # Read', 'fish', ['keyword:if', 'comment:# Read']],
  ['SELECT id -- key', 'sql', ['keyword:SELECT', 'comment:-- key']],
  ['see // here', 'notes.md', []],
  ['  - run-all: "x" # y', 'yaml', ['keyword:run-all', 'string:"x"', 'comment:# y']],
  [
    '0x1F + 1_000 + 1.5e-3 + 10n + 2e + a1',
    'ts',
    ['number:0x1F', 'number:1_000', 'number:1.5e-3', 'number:10n', 'number:2'],
  ],
  [
    'Select select URL API T User string',
    'ts',
    ['type:Select', 'keyword:select', 'type:URL', 'type:User', 'type:string'],
  ],
])('%s', (line, language, coloured) => {
  expect(colours(line, language)).toEqual(coloured)
  const tokens = tokenizeCodeLine(line, language)
  // No character may be lost or doubled, and neighbours of one kind must have been merged.
  expect(tokens.map(({ text }) => text).join('')).toBe(line)
  expect(tokens.some(({ kind }, index) => kind === tokens[index + 1]?.kind)).toBe(false)
})

test('an empty line has no pieces and a very long one a single one', () => {
  // 334 times three characters make 1002, just over the limit of 1000.
  expect([tokenizeCodeLine(''), tokenizeCodeLine('if '.repeat(334)).length]).toEqual([[], 1])
})

test('a file name tells the language', () => {
  const paths = ['a/b.mts', 'x.TSX', '.env', 'a.b/Makefile', '', 'run.zsh']
  // The dot of `.env` begins the name and that of `a.b` is in a folder, so neither gives an
  // ending.
  expect(paths.map(languageForPath)).toEqual(['typescript', 'tsx', 'text', 'text', 'text', 'bash'])
})

test('samples are coloured by what most languages have in common', () => {
  const code = ['let a = "x // y" // said', 'Math.round(1.5)', "it's 0x1F", ''].join('\n')
  const lines = tokenizeCode(code, '').map((line) =>
    line.map(({ kind, text }) => (kind === 'plain' ? text : { [kind]: text })),
  )
  // The lone quote begins no string, as none closes it, and `0x1F` is no number here. Plain
  // neighbours stay apart, unlike in tokenizeCodeLine.
  expect(lines).toEqual([
    [{ keyword: 'let' }, ' ', 'a', ' = ', { string: '"x // y"' }, ' ', { comment: '// said' }],
    [{ type: 'Math' }, '.', 'round', '(', { number: '1.5' }, ')'],
    ['it', "'", 's', ' 0x1F'],
    [],
  ])
})
