/*
 * Takes text through parsing and drawing in a real browser and compares the serialized HTML. One
 * table fixes what each construct becomes, a second what makes the parser return null for the
 * whole text. The remaining tests cut a reply off after each character, swap views, and hold the
 * entity table against the browser's own parser.
 */
import { render } from 'preact'
import { expect, test } from 'vitest'
import { completeMarkdown } from './complete-markdown.ts'
import { namedEntities } from './decode-entities.ts'
import { drawMarkdown, markdownViews } from './markdown.tsx'
import { parseMarkdown } from './parse-markdown.ts'

/**
 * The article gives the drawn nodes one parent whose inner HTML can be read straight after the
 * synchronous render. A refused text gives null, which no expected HTML equals.
 */
function drawn(text: string, views = markdownViews()) {
  const nodes = parseMarkdown(text)
  if (!nodes) return null
  const root = document.createElement('div')
  render(<article>{drawMarkdown(nodes, views)}</article>, root)
  return root.firstElementChild!.innerHTML
}

// The right-hand side is what the browser serializes, so a `<` in text shows as `&lt;`. Preact
// sets `checked` as a property, not an attribute, so a done and an open task differ here only in
// their label.
test.each<[what: string, text: string, html: string]>([
  ['headings and a rule', '# One\n\n---\n### Three', '<h1>One</h1><hr><h3>Three</h3>'],
  [
    'inline marks',
    '**bold _both_** `a*b` ~~old~~ one\\\ntwo',
    '<p><strong>bold <em>both</em></strong> <code>a*b</code> <del>old</del> one<br>two</p>',
  ],
  [
    'stars and underscores that are no marks',
    '5*4*3 = 60, x**2 + y**2, count(*) or sum(*), src/**/*.ts, lib/**/*.ts, *.ts,*.js, `a`, pkg/__init__.py',
    '<p>5*4*3 = 60, x**2 + y**2, count(*) or sum(*), src/**/*.ts, lib/**/*.ts, *.ts,*.js, <code>a</code>, pkg/__init__.py</p>',
  ],
  [
    'marks beside signs and within words',
    '**.env**, **/login**, **src/**, ge**kauf**t, habl*o*',
    '<p><strong>.env</strong>, <strong>/login</strong>, <strong>src/</strong>, ge<strong>kauf</strong>t, habl<em>o</em></p>',
  ],
  ['one break where a line has two', 'a<br>\nb\n<br/> c\nd', '<p>a<br>b<br> c\nd</p>'],
  ['approximate numbers', '~5 or (~10)~', '<p>~5 or (~10)~</p>'],
  ['escapes and entities', '\\*a\\* &lt;b&gt; &#8594;&nbsp;&nope;', '<p>*a* &lt;b&gt; →&nbsp;&amp;nope;</p>'],
  [
    'nested lists',
    '3. Read\n   - files\n     - `a.ts`\n   - tests\n4. Write',
    '<ol start="3"><li>Read<ul><li>files<ul><li><code>a.ts</code></li></ul></li><li>tests</li></ul></li><li>Write</li></ol>',
  ],
  ['a loose list', '- one\n\n  more\n- two', '<ul><li><p>one</p><p>more</p></li><li><p>two</p></li></ul>'],
  [
    'tasks',
    '- [x] done\n- [ ] open',
    '<ul><li><input type="checkbox" disabled="" aria-label="Done">done</li><li><input type="checkbox" disabled="" aria-label="Not done">open</li></ul>',
  ],
  [
    'a table',
    '| a | b |\n|---|--:|\n| `x\\|y` | 1<br>2 |',
    '<table><thead><tr><th>a</th><th style="text-align: right;">b</th></tr></thead>' +
      '<tbody><tr><td><code>x|y</code></td><td style="text-align: right;">1<br>2</td></tr></tbody></table>',
  ],
  [
    'a quote with code',
    '> So:\n> ```js\n> 1 < 2\n> ```',
    '<blockquote><p>So:</p><pre><code>1 &lt; 2</code></pre></blockquote>',
  ],
  [
    'links',
    '[a](/b?c=1&amp;d "T") https://e.f. <g@h.i> [j][k]',
    '<p><a href="/b?c=1&amp;d" title="T">a</a> <a href="https://e.f">https://e.f</a>. ' +
      '<a href="mailto:g@h.i">g@h.i</a> [j][k]</p>',
  ],
  [
    'marks and addresses in texts without blanks',
    '**注意：**请先**「备份」**，看https://a.b/c.htmlを、\\*号',
    '<p><strong>注意：</strong>请先<strong>「备份」</strong>，看<a href="https://a.b/c.html">https://a.b/c.html</a>を、*号</p>',
  ],
  ['an image', '![A &amp; B](b.png)', '<p><img src="b.png" alt="A &amp; B"></p>'],
  ['a bare address that is no web page', 'ftp://a.b', '<p>ftp://a.b</p>'],
  ['HTML as code', '`<b>`\n\n    <script>', '<p><code>&lt;b&gt;</code></p><pre><code>&lt;script&gt;</code></pre>'],
  ['colons that are no directive', 'At 10:30[a] std::b{c}\n::before', '<p>At 10:30[a] std::b{c}\n::before</p>'],
])('draws %s', (_, text, html) => {
  expect(drawn(text)).toBe(html)
})

// One forbidden piece refuses the text around it too. In the disguised address the entities decode
// to a tab and a colon; the scheme check drops the tab and still finds `javascript`. The 5000
// quote marks go past the 50 levels that the lexer allows.
test.each([
  ['front matter', '---\ntitle: A\n---\nText'],
  ['raw HTML', 'a <b>b</b>'],
  ['an HTML block', '<div>\n\na'],
  ['a comment', '- a\n  <!-- b -->'],
  ['a reference with its definition', '[a][b]\n\n[b]: /c'],
  ['a footnote', 'a[^1]\n\n[^1]: Note with words'],
  ['an inline directive', 'See :abbr[HTML]{title="x"}'],
  ['a container directive', ':::note\na\n:::'],
  ['a leaf directive with a label', 'a\n::video[b]{id="c"}'],
  ['a script address', '[a](javascript:alert(1))'],
  ['a script address in disguise', '[a](<java&#9;script&#58;alert(1)>)'],
  ['a file address', '<file:///etc/passwd>'],
  ['a data image', '![a](data:image/svg+xml,b)'],
  ['nesting without end', '>'.repeat(5000)],
])('refuses %s', (_, text) => {
  expect(parseMarkdown(text)).toBeNull()
})

test('a growing reply never shows a half-written line as something else', () => {
  // The prefix `Steps:\n-` is the risky one: taken literally, Markdown reads it as a heading
  // underlined with a dash, which would add `<h2` to the shapes.
  const reply = 'Steps:\n- one\n- two\n\n```js\nrun()\n```'
  // Each prefix is reduced to its opening tags, such as `<p<ul<li`. The set drops repeats but
  // keeps the order of first appearance, so the order of the shapes is checked as well. A refused
  // prefix would add undefined and fail.
  const shown = new Set(
    Array.from(reply, (_, index) =>
      drawn(completeMarkdown(reply.slice(0, index + 1)))
        ?.match(/<(\w+)/g)
        ?.join(''),
    ),
  )
  expect([...shown]).toEqual(['<p', '<p<ul<li', '<p<ul<li<li', '<p<ul<li<li<pre<code'])
})

test('islands and replaced views', () => {
  const views = markdownViews({ Job: ({ id }) => <b>{id}</b> })
  // `Other` has no view and leaves no trace. The directive inside backticks stays code, and its 13
  // characters are what the replaced view counts.
  const text = 'a\n::Job{id="7"}\n::Other{}\n\n`::Job{id="8"}`'
  expect(drawn(text, { ...views, InlineCode: ({ value }) => value.length })).toBe('<p>a</p><b>7</b><p>13</p>')
})

test('named characters are those of the browser', () => {
  const parser = new DOMParser()
  for (const [name, character] of namedEntities) {
    // The `a` in front keeps characters such as a tab or line feed, which the HTML parser drops
    // before the body's first content. The name stands on both sides so that a failure tells which
    // entity differs.
    expect([name, parser.parseFromString(`a&${name};`, 'text/html').body.textContent]).toEqual([name, `a${character}`])
  }
})
