import { expect, test } from 'vitest'
import { joinPdfTextItems } from './join-pdf-text-items.ts'
import type { TextItem } from './page-lines.ts'

const at = (x: number, y: number, str: string, more: Partial<TextItem> = {}): TextItem => {
  return { str, dir: 'ltr', transform: [10, 0, 0, 10, x, y], width: 5 * str.length, height: 10, ...more }
}
/** Lines one below the other, as a column is drawn. */
const column = (x: number, texts: readonly string[]) => texts.map((text, index) => at(x, 700 - 12 * index, text))
const upwards = ({ str, transform: [, , , , x = 0, y = 0] }: TextItem) =>
  at(0, 0, str, { transform: [0, 10, -10, 0, 800 - y, x] })
const askew = ({ str, transform: [, , , , x = 0, y = 0] }: TextItem) =>
  at(0, 0, str, { transform: [10, 0.2, -0.2, 10, x - 0.02 * y, y + 0.02 * x] })
/** As old papers have them, whose letters are pictures. */
const drawn = (item: TextItem) => ({ ...item, transform: [0.12, 0, 0, 120, ...item.transform.slice(4)], height: 120 })

const priceOf = ({ transform: [, , , , x = 0, y = 0] }: TextItem) => at(x + 99, y, '1.50')

const paper = [
  ['Where the water was deeper than forty', 'centimetres, fewer young birds left the'],
  ['nest, and those that did weighed less', 'than their parents had at the same age.'],
] as const
const chinese = [
  ['水深超过四十厘米的地方离巢', '的幼鸟较少而且它们的体重也'],
  ['比较轻这种影响在春天有晚霜', '的年份最为明显我们数了巢穴'],
] as const
const table = [
  ['Item', 'Tea', 'Milk'],
  ['Price', '3.50', '1.10'],
] as const
const entries = ['Card payment', 'Metro Transit', 'Urban Eats', 'Quick Mart', 'Bus ride']
const rows = 'Item  Price\nTea  3.50\nMilk  1.10'

test.each<[string, readonly TextItem[], string]>([
  ['columns of a paper', [...column(50, paper[0]), ...column(300, paper[1])], [...paper[0], ...paper[1]].join('\n')],
  ['old ones', [...column(50, paper[0]), ...column(300, paper[1])].map(drawn), paper.flat().join('\n')],
  ['Chinese ones', [...column(50, chinese[0]), ...column(300, chinese[1])], chinese.flat().join('\n')],
  [
    'those of a text with formulas',
    [...column(50, [paper[0][0], 'a = b', '(1)', paper[0][1]]), ...column(300, [paper[1][0], 'c', '= d', paper[1][1]])],
    [paper[0][0], 'a = b', '(1)', paper[0][1], paper[1][0], 'c', '= d', paper[1][1]].join('\n'),
  ],
  [
    'notes beside the second column',
    [
      ...[50, 300].flatMap((x) => [...paper.flat(), 'End.'].map((text, index) => at(x, 700 - 24 * index, text))),
      ...column(520, ['1815', '1816', '1817']),
    ],
    [...paper.flat(), `End.\n${paper[0][0]}  1815\n1816\n${paper[0][1]}  1817`, ...paper[1], 'End.'].join('\n\n'),
  ],
  [
    'long entries with amounts, which are drawn last',
    [...column(50, paper.flat()), ...column(300, ['35.00', '4.50', '£ 9', '(17)'])],
    `${paper[0][0]}  35.00\n${paper[0][1]}  4.50\n${paper[1][0]}  £ 9\n${paper[1][1]}  (17)`,
  ],
  [
    'a statement, whose entries have columns, and whose amounts are drawn last',
    [
      ...entries.flatMap((entry, row) => [at(50, 700 - 12 * row, `2${row}/07`), at(100, 700 - 12 * row, entry)]),
      ...entries.flatMap((_, row) => [at(300, 700 - 12 * row, 'GB'), at(350, 700 - 12 * row, `${row}7.16`)]),
    ],
    entries.map((entry, row) => `2${row}/07  ${entry}  GB  ${row}7.16`).join('\n'),
  ],
  [
    'long items, whose dots are drawn first',
    [
      ...column(50, ['•', '•']),
      ...column(
        65,
        paper.map((item) => item.join(' ')),
      ),
    ],
    paper.map((item) => `• ${item.join(' ')}`).join('\n'),
  ],
  ['columns of a table', [...column(50, table[0]), ...column(300, table[1])], rows],
  ['a sheet that lies on its side', [...column(50, table[0]), ...column(300, table[1])].map(upwards), rows],
  ['a scan that lies askew', [...column(50, table[0]), ...column(500, table[1])].map(askew), rows],
  [
    'the rows of a matrix, behind its name',
    [at(50, 688, 'S ='), at(75, 694.3, '('), at(90, 700, '1 2'), at(90, 688, '3 4'), at(90, 676, '5 6')],
    '(\n1 2\nS =  3 4\n5 6',
  ],
  [
    'a large letter beside two lines',
    [
      at(50, 688, 'O', { transform: [24, 0, 0, 24, 50, 688], width: 18, height: 24 }),
      at(69, 700, 'nce upon a time there was a heron'),
      at(69, 688, 'who stood in the water all day.'),
    ],
    'Once upon a time there was a heron\nwho stood in the water all day.',
  ],
  [
    'two lists of prices',
    [50, 300].flatMap((x) => column(x, ['A', 'B', 'C', 'D']).flatMap((item) => [item, priceOf(item)])),
    Array(2).fill('A  1.50\nB  1.50\nC  1.50\nD  1.50').join('\n'),
  ],
  [
    'a cell with two lines, and what is drawn before them',
    [at(50, 20, 'Page 1'), at(50, 700, 'A guide to'), at(50, 688, 'herons'), at(300, 700, '24.00')],
    'A guide to  24.00\nherons\n\nPage 1',
  ],
  [
    'small signs, and bold words that are drawn first',
    [
      at(80, 688, 'bold'),
      at(50, 700, 'Water'),
      at(75, 704.5, '12', { transform: [8, 0, 0, 8, 75, 704.5], height: 8 }),
      at(87, 700, 'rises.'),
      at(50, 688, 'With'),
      at(103, 688, 'words.'),
    ],
    'Water12 rises.\nWith bold words.',
  ],
])('reads %s', (_, items, text) => {
  expect(joinPdfTextItems(items)).toBe(text)
})

const rtl = { dir: 'rtl' }
test('reads Hebrew and Arabic from the right, with their numbers, brackets and names', () => {
  const hebrew = [
    [at(50, 700, '('), at(55, 700, '"המשכיר"', rtl), at(95, 700, ')'), at(105, 700, 'Heron Ltd')],
    [at(155, 700, 'עם', rtl), at(170, 700, '2024'), at(195, 700, 'חוזה מיום 12 במאי', rtl)],
    [at(50, 670, '850'), at(155, 670, '1')],
  ].flat()
  expect(joinPdfTextItems(hebrew)).toBe('חוזה מיום 12 במאי 2024 עם Heron Ltd ("המשכיר")\n\n1  850')
  // Some programs name a bracket by what it means, not by how it looks.
  for (const text of ['הסכם (חדש) 🎉🎉', 'הסכם )חדש( 🎉🎉']) {
    expect(joinPdfTextItems([at(50, 700, text, rtl)])).toBe('הסכם (חדש) 🎉🎉')
  }
  // Some fonts draw each letter in a form of its own, and vowel signs apart.
  const sign = at(54, 700, '\u064e', { dir: 'rtl', width: 0 })
  const arabic = [at(50, 700, 'ﻢ', rtl), sign, at(55, 700, 'ﻠ', rtl), at(60, 700, 'ﻋ', rtl)]
  expect(joinPdfTextItems(arabic)).toBe('عل\u064eم')
  expect(joinPdfTextItems([at(50, 700, 'معا \u064bبعد', rtl)])).toBe('معا\u064b بعد')
  expect(joinPdfTextItems([at(50, 700, 'The word'), at(95, 700, 'שלום', rtl), at(120, 700, '(peace).')])).toBe(
    'The word שלום (peace).',
  )
})

test('reads text that runs down the page from the right', () => {
  const down = ['今日は水が高い', '鳥は来ません'].map((text, index) =>
    at(500 - 15 * index, 700, text, { dir: 'ttb', width: 10, height: 70 }),
  )
  expect(joinPdfTextItems(down)).toBe('今日は水が高い\n鳥は来ません')
})
