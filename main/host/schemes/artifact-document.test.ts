/*
 * Checks how agent sources become standalone documents, comparing whole strings so that the order
 * of the head's parts counts too. Short markers stand for the frame's scripts and styles, and
 * `rewrite` folds the long policy element into `[meta]`. The later tests cover what gets removed,
 * how long hostile-looking repetition takes, and the geometry of the drawn flowchart.
 */
import { expect, test } from 'vitest'
import { type ArtifactFrame, type ArtifactKind, renderOfflineMermaidSvg, rewritePayload } from './artifact-document.ts'

const colors = { surface2: 'black', hairlineStrong: 'grey', inkPrimary: 'white', inkMuted: 'grey' }
const frame: ArtifactFrame = {
  lockScript: '[lock]',
  backdrop: '[edge]',
  baseStyle: '[base]',
  chromeStyle: '[chrome]',
  colors,
}
/**
 * The quotes of the policy `a "b"` must arrive escaped, or they would end the attribute. If they
 * don't, the replacement finds nothing and the comparisons fail.
 */
const meta = '<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="a &quot;b&quot;">'

const rewrite = (kind: ArtifactKind, rawSource: string, title = '') =>
  rewritePayload({ kind, title, rawSource, cspMeta: 'a "b"' }, frame).replace(meta, '[meta]')

// `<header>` must not pass for a head, and the tag's case and attributes must survive. The lock
// stands before the document's own content, so it runs before any script there.
test('a document keeps its own head, a piece of one gets a head', () => {
  expect(rewrite('html', '<html><HEAD lang="en"><title>Own</title></HEAD><header>x</header></html>')).toBe(
    '<html><HEAD lang="en">[meta][edge][lock]<title>Own</title></HEAD><header>x</header></html>',
  )
  expect(rewrite('html', '<html lang="en"><body>x</html>')).toBe(
    '<html lang="en"><head>[meta][edge][lock]</head><body>x</html>',
  )
  expect(rewrite('html', '<p>x</p>', 'A <"b">')).toBe(
    '<!doctype html><html><head>[meta][lock]<title>A &lt;&quot;b&quot;&gt;</title>[base]</head><body><p>x</p></body></html>',
  )
  expect(rewrite('code', 'if (a < b) {}')).toBe(
    '<!doctype html><html><head>[meta]<title>Artifact Preview</title>[chrome][lock]</head>' +
      '<body><pre><code>if (a &lt; b) {}</code></pre></body></html>',
  )
})

// In the frames case, `<object>` ends at `</embed>` because a closing tag of any listed name will
// do. The last `<embed>` never closes, so only its tag goes and the 4 stays.
test.each([
  ['a policy of its own', '<META name="x"><meta http-equiv = Content-Security-Policy content="x">', '<META name="x">'],
  ['a base address', '1<base href="https://a.test/">2', '12'],
  ['frames', '1<iframe srcdoc="<p>a</p>">b</iframe>2<object>c</embed>3<embed src="d">4', '1234'],
  ['scripts from elsewhere', '<script async src=//a.test/x.js></script><script>1</script>', '<script>1</script>'],
  [
    'but not what scripts say',
    '<script>"<script src=https://a.test>"</script>',
    '<script>"<script src=https://a.test>"</script>',
  ],
  ['styles from elsewhere', '<link rel="stylesheet" href=" file:///a.css"><link href="#b">', '<link href="#b">'],
])('a document loses %s', (_, source, rest) => {
  expect(rewrite('html', source)).toContain(`<body>${rest}</body>`)
})

// The first script goes as an element with its content. The self-closed one has no closing tag and
// goes as a lone tag, which leaves `<g/>` in place.
test('a picture loses all its scripts', () => {
  expect(rewrite('svg', '<svg><script>1</script><script href="x"/><g/></svg>')).toContain('<svg><g/></svg>')
})

// Long runs of unfinished tags or spaces make a backtracking pattern take quadratic time. The
// limit is wide enough for slow machines but not for that.
test('a source that never ends its tags takes no longer than others', () => {
  const start = performance.now()
  for (const tag of ['<iframe ', '<script src=', '<meta http-equiv=content-security-policy ']) {
    rewrite('html', tag.repeat(200_000))
  }
  for (const attribute of ['meta http-equiv', 'link href']) {
    rewrite('html', `<${attribute}=${' '.repeat(200_000)}>`)
  }
  expect(performance.now() - start).toBeLessThan(20_000)
})

// Tops lie 74 apart from 24, so A, b-2 and C start at 24, 98 and 172. An arrow runs from a top
// plus 44 to the next top: 68 to 98 for the first.
test('a flowchart shows its nodes in order, and an arrow for each line that names two', () => {
  const svg = renderOfflineMermaidSvg(
    'flowchart TD\n%% A --> Z\nA["Read <it>"] -->|then| b-2\nb-2-->C[End]\nnothing here\nA --> C',
    colors,
  )
  expect([...svg.matchAll(/data-node-id="([^"]*)".*?<text[^>]*>([^<]*)/g)].map(([, id, label]) => [id, label])).toEqual(
    [
      ['A', 'Read &lt;it&gt;'],
      ['b-2', 'b-2'],
      ['C', 'End'],
    ],
  )
  expect([...svg.matchAll(/y1="(\d+)" x2="320" y2="(\d+)"/g)].map(([, from, to]) => `${from} ${to}`)).toEqual([
    '68 98',
    '142 172',
    '68 172',
  ])
  expect(renderOfflineMermaidSvg('', colors)).toContain('>flowchart TD</text>')
})
