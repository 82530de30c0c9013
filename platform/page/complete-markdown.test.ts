/*
 * Checks what a growing text shows at one moment, and that long runs of marks which never close
 * don't make completing and parsing slow. Each row is completed by itself, so no row depends on
 * another.
 */
import { expect, test } from 'vitest'
import { completeMarkdown } from './complete-markdown.ts'
import { parseMarkdown } from './parse-markdown.ts'

// Marks close from the inside out: in `**a *b`, `**` opens first and `*` second, so `*` and then
// `**` are added, which gives `***`.
test.each<[growing: string, shown: string]>([
  ['A **bold wo', 'A **bold wo**'],
  ['A **bold ', 'A **bold**'],
  ['A **', 'A '],
  ['A **bold*', 'A **bold**'],
  ['A **bold** and *it', 'A **bold** and *it*'],
  ['**a *b', '**a *b***'],
  ['Run `npm te', 'Run `npm te`'],
  ['Run `', 'Run '],
  ['Run **`', 'Run '],
  ['Run **`npm', 'Run **`npm`**'],
  ['~~Run~', '~~Run~~'],
  ['Run `a*b` and \\*c', 'Run `a*b` and \\*c'],
  ['2*3 * 4', '2*3 * 4'],
  ['count(*) of src/*.ts', 'count(*) of src/*.ts'],
  ['All *.t', 'All *.t'],
  ['In __FILE_', 'In __FILE'],
  ['**\\w\\*\\', '**\\w\\***'],
  ['先**备', '先**备**'],
  ['単価*数', '単価*数'],
  ['See [the do', 'See the do'],
  ['See [the docs](https://exa', 'See the docs'],
  ['See [the docs](https://example.com)', 'See [the docs](https://example.com)'],
  ['See [Size (1).png](Size (1).p', 'See Size (1).png'],
  ['So rows[i', 'So rows[i'],
  ['![A cat](https://exa', ''],
  ['- [x', '- '],
  ['Steps:\n-', 'Steps:'],
  ['Steps:\n- one\n- **tw', 'Steps:\n- one\n- **tw**'],
  ['```diff\n-a\n-', '```diff\n-a\n-'],
  ['```sh\nls *\n``', '```sh\nls *'],
  ['- ```\n  x **y', '- ```\n  x **y'],
  ['```\nx\n```\n\nThen **no', '```\nx\n```\n\nThen **no**'],
])('%j shows as %j', (growing, shown) => {
  expect(completeMarkdown(growing)).toBe(shown)
})

test.each([' *a', '_a ', '[a](b', '![', '`a ', '[^a] *a', '\n::', '\\\\', '*', '_'])(
  '100,000 times %j is no trouble',
  (text) => {
    const start = performance.now()
    // Because of the dot, a run such as that of `_` isn't at the end, where it would simply be cut
    // off before the costly steps.
    parseMarkdown(completeMarkdown(`${text.repeat(100_000)}.`))
    expect(performance.now() - start).toBeLessThan(5000)
  },
)
