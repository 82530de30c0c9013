/*
 * Compares what readMarkdown makes of a text with an expected string. The outline helper reads a
 * finished text and joins its parts with spaces, and shape turns each node into a short string by
 * walking down its children. The first table holds texts with their expected outlines, the second
 * holds code that must come through sign for sign. The tests after them check the reading time,
 * the identity of finished blocks while a text grows, and how showHidden marks hidden characters.
 */
import { expect, test } from 'vitest'
import type { MarkdownNode } from '#platform/page/index.ts'
import { showHidden } from '../../../base/hidden-characters.ts'
import { readMarkdown } from './read-markdown.ts'

/** The parts of a text in short: `Paragraph(Link:https://a.b(…))`. */
const outline = (text: string) =>
  readMarkdown(text, false)
    .flatMap((part) => (typeof part === 'string' ? [`raw:${part}`] : part.map(shape)))
    .join(' ')

function shape(node: MarkdownNode): string {
  // Text stands bare, without its tag, so the outline is the same whether the parser gives one
  // text node or several in a row.
  if (node._tag === 'Text') return node.value
  if (node._tag === 'Table') {
    // The header goes in as the first row and each row has strokes around it, so two rows meet in
    // a double stroke: `a`, `b` above `x`, `z` gives `|a|b||x|z|`.
    return [node.header, ...node.rows]
      .map((row) => `|${row.map((cell) => cell.children.map(shape).join('')).join('|')}|`)
      .join('')
  }
  // An address goes before a value, and a node with neither shows its tag alone. Brackets appear
  // only where there are children, so `![b](Size (1).png)` gives `Image:Size (1).png` without its
  // label.
  const told = 'url' in node ? `:${node.url}` : 'value' in node ? `:${node.value}` : ''
  return `${node._tag}${told}${'children' in node ? `(${node.children.map(shape).join('')})` : ''}`
}

// Each pair is a source and its outline. In the third, the lines below `Sources:` stay because a
// line that ends in a colon announces them. The later `[1]: /e` goes: label 1 is used in the text,
// and its address is already held from the first definition.
test.each([
  [
    'See [the docs][1] or [2].\n\n[1]: https://a.b "Docs"\n[2]: <https://c.d>',
    'Paragraph(See Link:https://a.b(the docs) or Link:https://c.d(2).)',
  ],
  ['<b> grid[x][y]\n\n[x]: /b', 'Paragraph(<b> grid[x][y])'],
  [
    'See `[ERROR]` and [1][2].\n\nSources:\n\n[1]: https://a.b\n[2]: https://c.d\n\nLog\n\n[ERROR]: timeout\n[3]: /d\n\n[1]: /e',
    'Paragraph(See InlineCode:[ERROR] and Link:https://a.b(1)Link:https://c.d(2).) Paragraph(Sources:) ' +
      'Paragraph([1]: Link:https://a.b(https://a.b)\n[2]: Link:https://c.d(https://c.d)) Paragraph(Log) ' +
      'Paragraph([ERROR]: timeout\n[3]: /d)',
  ],
  ['See [the docs][none] and [x].', 'Paragraph(See [the docs][none] and [x].)'],
  [
    '[run](javascript:alert(1)) ![pic](file:///a.png)',
    'Paragraph(run (InlineCode:javascript:alert(1)) InlineCode:pic)',
  ],
  [
    '[a](&#106;avascript:x) [b](javascript\\:x)',
    'Paragraph(a (InlineCode:&#106;avascript:x) b (InlineCode:javascript\\:x))',
  ],
  [
    '<b> [to do](<My notes/x (1).txt> "Now") [a.ts:12](a.ts:12) [b](C:/b.ts) [c](localhost:1)',
    'Paragraph(<b> Link:My%20notes/x%20(1).txt(to do) Link:a.ts:12(a.ts:12) Link:C:/b.ts(b) c (InlineCode:localhost:1))',
  ],
  [
    '[a](My list.csv) ![b](Size (1).png) [c](C:\\My notes\\c.md:12)',
    'Paragraph(Link:My list.csv(a) Image:Size (1).png Link:C:\\My notes\\c.md:12(c))',
  ],
  [
    '[a](b "c d.txt") [1](see Appendix A) [2](Part 1: plan.md) f[i](a, b.c)',
    'Paragraph(Link:b(a) [1](see Appendix A) [2](Part 1: plan.md) f[i](a, b.c))',
  ],
  ['<b> [a](file:///b/My list.csv)', 'Paragraph(<b> [a](file:///b/My list.csv))'],
  ['[`a.ts`](vscode://file/a.ts)', 'Paragraph(InlineCode:a.ts (InlineCode:vscode://file/a.ts))'],
  [
    'a<br>b <div class="x">`<b>`</div> <https://a.b> <me@a.b>',
    'Paragraph(aHardBreakb <div class="x">InlineCode:<b></div> Link:https://a.b(https://a.b) Link:mailto:me@a.b(me@a.b))',
  ],
  [
    '<a href="https://a.b">A</a> [x](data:text/html,<b>) a\u202egpj.exe',
    'Paragraph(<a href="Link:https://a.b(https://a.b)">A</a> x (InlineCode:data:text/html,<b>) agpj.exe)',
  ],
  ['<script>alert(1)</script>', 'Paragraph(<script>alert(1)</script>)'],
  [
    '<!-- aside -->\n<details>\n<summary>More</summary>\n\nText\n\n</details>',
    'Paragraph(<!-- aside -->\n<details>\n<summary>More</summary>) Paragraph(Text) Paragraph(</details>)',
  ],
  ['As in C:\\a\\b[^1].\n\n[^1]: By him.', 'Paragraph(As in C:\\a\\b[^1].) Paragraph(Strong([1]:) By him.)'],
  ['---\ntitle: A\n---\n\nText', 'CodeBlock:title: A Paragraph(Text)'],
  ['---\n\nText\n\n---\n\nMore', 'ThematicBreak Paragraph(Text) ThematicBreak Paragraph(More)'],
  [':::note\nText', 'Paragraph(:::note\nText)'],
  ['Press :kbd[Enter]', 'Paragraph(Press :kbd[Enter])'],
  ['- [x] a <b>\n- [ ] c', 'List(ListItem(a <b>)ListItem(c))'],
  ['> <br>a <b>', 'Blockquote(Paragraph(a <b>))'],
  ['C:\\\\<user>', 'Paragraph(C:\\<user>)'],
  ['my\\_own\\_name C:\\\\a\\\\.b **C:\\a\\.b**', 'Paragraph(my_own_name C:\\a\\.b Strong(C:\\a\\.b))'],
  ['**C:\\a\\** and **C:\\a\\\\**: 1\\.a', 'Paragraph(Strong(C:\\a\\) and Strong(C:\\a\\): 1.a)'],
  [
    '„https://a.b/c“, (https://a.b/c_(d)) https://a.b/c، https://a.b/?d=[e]&f="g"',
    'Paragraph(„Link:https://a.b/c(https://a.b/c)“, (Link:https://a.b/c_(d)(https://a.b/c_(d))) ' +
      'Link:https://a.b/c(https://a.b/c)، Link:https://a.b/?d=[e]&f=(https://a.b/?d=[e]&f=)"g")',
  ],
  [
    `[a][1]\n\n${'>'.repeat(60)} deep\n\n**b**\n\n[1]: https://a.b`,
    `Paragraph([a][1]) raw:${'>'.repeat(60)} deep Paragraph(Strong(b)) Paragraph([1]: Link:https://a.b(https://a.b))`,
  ],
  [
    'As \\(x_1\\,y\\) and $a_1 * b_1$, not $5 or $MY_VAR/$OTHER\n\n\\[\na_1 * b_1\n\\]\n\n`\\(a_1\\)`',
    'Paragraph(As InlineCode:x_1\\,y and InlineCode:a_1 * b_1, not $5 or $MY_VAR/$OTHER) ' +
      'Paragraph(InlineCode:a_1 * b_1) Paragraph(InlineCode:\\(a_1\\))',
  ],
  ['$$\\matrix{a\\\\d}$$', 'Paragraph(InlineCode:\\matrix{a\\\\d})'],
  [
    '[Halo](https://a.b/Halo_\\(video_game\\))\n~~~sh\ns/\\(a_b\\)/c/\n~~~\n```sh\ns/\\(a_b\\)/c/',
    'Paragraph(Link:https://a.b/Halo_(video_game)(Halo)) CodeBlock:s/\\(a_b\\)/c/ CodeBlock:s/\\(a_b\\)/c/',
  ],
  [
    '1. a\n   ```make\n\tmake b\n   ```\n2. c\n\nAs\n    ```\n a\tb\n    ```',
    'List(ListItem(aCodeBlock: make b)ListItem(c)) Paragraph(As\nInlineCode:a\tb)',
  ],
  [
    '1. a\n   - b\n\n     ```make\n     all:\n     \tmake b\n     ```',
    'List(ListItem(aList(ListItem(Paragraph(b)CodeBlock:all:\n\tmake b))))',
  ],
  ['<b\n\n```\nlet a', 'Paragraph(<b) CodeBlock:let a'],
  [
    '| a | b |\n|---|---|\n| `x | y` | z |\n| c | d | e |\n\n```\n| a | b |\n|---|---|\n| `x | y` | z |\n```',
    '|a|b||InlineCode:x | y|z||c|d | e| CodeBlock:| a | b |\n|---|---|\n| `x | y` | z |',
  ],
  ['- a\n\n- b\n\n  more\n\nEnd', 'List(ListItem(Paragraph(a))ListItem(Paragraph(b)Paragraph(more))) Paragraph(End)'],
])('%s', (text, expected) => {
  // The text is read as finished, so completeMarkdown doesn't run on the open fence before `let
  // a`, and no case leaves blocks in the memory for the next one.
  expect(outline(text)).toBe(expected)
})

// These look like markup in places: `\(\d+\)` has the same brackets as the formula `\(x_1\,y\)`
// above, which does become code.
test.each([
  'C:\\Users\\bob\\.config, \\\\nas\\x\\.old, D:\\_work, C:\\Users\\__init__.py and 路径C:\\张三\\.ssh，好',
  '\\s*(\\w+)\\s*=\\s*\\d*\\.\\d*, /.*\\n.*\\n/, s/a\\.b/c/ and /\\.(js|ts)$/',
  '\\d+\\.\\d+, ^\\w+\\*$, (\\), "\\", C:\\ and find . -exec rm {} \\;',
  '"*.ts" and "*.js", --a=*.ts --b=*.js, */*, 所有*.ts和*.js文件',
  // biome-ignore lint/suspicious/noTemplateCurlyInString: variables of a shell
  '__FILE__ and __NEXT_DATA__, ${A}/bin:${B_C}, $A_B/x:${C_D} and \\(\\d+\\)',
])('code keeps each sign without being marked: %s', (code) => {
  // The input is its own expectation, so a lost backslash or a star read as emphasis fails the
  // test.
  expect(outline(code)).toBe(`Paragraph(${code})`)
})

test('many blanks where a link would lead hold nobody up', () => {
  const start = performance.now()
  // The words after `b` keep the line from being a definition, so a pattern has to give up after
  // passing the blanks. One that tried each way to share them between two runs would take time
  // that grows with their square.
  readMarkdown(`[a]:${' '.repeat(60_000)}b <b>c</b>`, false)
  // A wide limit for slow machines that still catches such growth: 60,000 squared is 3.6 billion
  // steps.
  expect(performance.now() - start).toBeLessThan(2000)
})

test('while a text grows, its finished blocks stay the same', () => {
  // Makes three blocks: the heading, `One`, and the code together with the list. The empty line
  // inside the fence cuts nothing, and a list item after a gap doesn't open a block.
  const text = '# Title\n\nOne\n\n```ts\nlet a\n\nlet b\n```\n\n1. x\n\n2. **y'
  const before = readMarkdown(text, true)
  // Only the last block gets longer, so the first two are found in the memory under the same
  // strings.
  const after = readMarkdown(`${text}** z`, true)
  expect(before).toHaveLength(3)
  // Compares references, not contents, because an equal copy would still be drawn again. The last
  // block is read anew on each call.
  expect(after.map((part, index) => part === before[index])).toEqual([true, true, false])
})

test('what a person agrees to has no hidden characters', () => {
  expect(showHidden('rm a\u202eb\u00ad 👩‍💻')).toBe('rm a⟨U+202E⟩b⟨U+00AD⟩ 👩‍💻')
})
