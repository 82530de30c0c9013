/*
 * Checks the text that joinPdfTextItems makes of a page from three things: texts in the order in
 * which they are drawn, filled-in fields, and a tree that names marks and fields in reading order.
 * The small builders below keep each case short, as marks and fields are linked to the tree by
 * nothing but their ids. Cases differ in how far tree and drawing agree: marks may be drawn late,
 * used twice, left out of the tree or lumped together. In the expected strings two blanks part the
 * cells of a row, and an empty line follows a wider gap.
 */
import { expect, test } from 'vitest'
import { joinPdfTextItems } from './join-pdf-text-items.ts'
import type { PagePart } from './lines-of-part.ts'
import type { TextItem } from './page-lines.ts'
import type { Mark } from './texts-by-mark.ts'

/**
 * Upright text whose letters are 5 wide and 10 high, so gaps can be worked out by hand: "Reed
 * boat" at 50 has nine letters and ends at 95. A gap has to stay below 10, one letter's height,
 * for isContinuedBy to take the next text as the same one, unless it's in an item.
 */
const at = (x: number, y: number, str: string): TextItem => {
  return { str, dir: 'ltr', transform: [10, 0, 0, 10, x, y], width: 5 * str.length, height: 10 }
}
/** Texts in a mark with this number, or in one that has none. */
const marked = (number: number | undefined, ...texts: readonly (TextItem | Mark)[]): (TextItem | Mark)[] => [
  { type: 'beginMarkedContentProps', id: number === undefined ? null : `p5R_mc${number}` },
  ...texts,
  { type: 'endMarkedContent' },
]
/**
 * A number stands for a mark, a string for a field, and a nested list for a part with others in
 * it. Only the first string of a list can be a role instead.
 */
type Order = readonly (number | string | Order)[]
/** The tree of a page, given by the numbers of its marks and the names of its fields. A part may begin with its role. */
const tree = ([first = 0, ...others]: Order): PagePart => {
  // A first string that isn't among the roles stays in the list as a field. So a field called "P"
  // or "TR" couldn't come first, and a new role has to be added to `roles`, or it would be taken
  // for a field's name.
  const role = typeof first === 'string' && roles.includes(first) ? first : undefined
  const parts = role ? others : [first, ...others]
  return {
    role: role ?? 'Div',
    children: parts.map((part) =>
      typeof part === 'number'
        ? { id: `p5R_mc${part}` }
        : typeof part === 'string'
          ? { id: `pdfjs_internal_id_${part}` }
          : tree(part),
    ),
  }
}
/**
 * It may stand below `tree`, which looks at it only when a test calls it. Parts without one of
 * these roles become "Div", which linesOfPart treats like a part without a role.
 */
const roles = ['P', 'TR']

/**
 * The first two lines of both texts have more letters than `longestShorter`, so that isShortBeside
 * doesn't take them for neighbours in a table. At 50 and 300 they leave a clear gap: the first
 * line on the left has 37 letters and ends at 235.
 */
const left = ['Where the water was deeper than forty', 'fewer young birds left their nest, and', 'weighed less.']
const right = ['We counted nests in three valleys from', 'March on, and weighed all young birds', 'twice.']
/**
 * Rows are 12 apart. That is too far for isSameLine, which allows 4.5 at this height, but only 1.2
 * letters' heights, and paragraphsOf keeps lines together up to 1.9.
 */
const column = (x: number, texts: readonly string[], top = 700) => texts.map((text, row) => at(x, top - 12 * row, text))
/**
 * The height of the row after that many others, so that a column can be drawn in pieces:
 * `follows(4)` is 652, right below four rows from 700.
 */
const follows = (rows: number) => 700 - 12 * rows

// Each case has its name, the drawn groups, the order for `tree` and the expected text. In the
// first, the amount 48.00 at 664 reaches from 662 to 672, and the cell of two lines beside it from
// 656 to 678. By isLevel they share enough height, and as one of them is a single line,
// linesOfPart makes them one row: "Paddle, made of ash  48.00". The two lists on a slide have
// several lines each, so there the same rule keeps them one below the other.
test.each<[string, readonly (readonly (TextItem | Mark)[])[], Order, string]>([
  [
    'an invoice whose amounts are drawn last, and a cell with two lines',
    [
      marked(0, at(50, 700, 'Reed boat')),
      marked(1, at(50, 670, 'Paddle,')),
      marked(2, at(50, 658, 'made of ash')),
      marked(3, at(50, 620, 'Thank you!')),
      marked(4, at(300, 700, '279.00')),
      marked(5, at(300, 664, '48.00')),
      marked(6, at(250, 640, 'Total 327.00')),
    ],
    [0, 4, [1, 2], 5, 6, 3],
    'Reed boat  279.00\n\nPaddle, made of ash  48.00\nTotal 327.00\n\nThank you!',
  ],
  [
    'columns of a table, though each is named as a whole, beside an address',
    [
      marked(0, ...column(50, ['Ada Lovelace', '1 Engine Road'])),
      marked(1, ...column(200, ['Subtotal', 'Discount', 'Total'])),
      marked(2, ...column(300, ['279.00', '−20.00', '259.00'])),
    ],
    [[0], [1], [2]],
    'Ada Lovelace\n1 Engine Road\nSubtotal  279.00\nDiscount  −20.00\nTotal  259.00',
  ],
  [
    'a row of a table, with a list in one of its cells',
    [
      marked(0, at(50, 700, 'Paddle')),
      marked(1, at(50, 688, '•')),
      marked(2, at(80, 688, 'made of ash')),
      marked(3, at(300, 700, '48.00')),
    ],
    ['TR', [[0], ['P', 1, 2]], [3]],
    'Paddle •  made of ash  48.00',
  ],
  [
    'two lists on a slide',
    [marked(0, ...column(50, left)), marked(1, ...column(300, right.slice(1)))],
    [[0], [1]],
    [...left, ...right.slice(1)].join('\n'),
  ],
  [
    'two columns of text, with half-transparent paragraphs that are drawn last, and a page number',
    [
      marked(undefined, at(290, 40, '7')),
      marked(0, ...column(50, [...left, ...left, left[0]!])),
      marked(1, ...column(50, left, follows(10))),
      marked(2, ...column(300, right)),
      marked(3, ...column(300, [...right, ...right, right[0]!], follows(6))),
      marked(0, at(50, follows(8), 'A half-')),
      marked(1, ...marked(undefined, at(85, follows(8), 'transparent paragraph that has'))),
      marked(2, at(50, follows(9), 'two lines.')),
      marked(0, ...column(300, ['Another one in the second column, with', 'short ones.'], follows(4))),
    ],
    [0, 1, 2, 3],
    [
      ...[...left, ...left, left[0], '\nA half-transparent paragraph that has', 'two lines.', ...left],
      ...[...right, '\nAnother one in the second column, with', 'short ones.', ...right, ...right, right[0], '\n7'],
    ].join('\n'),
  ],
  [
    'a half-transparent table, whose marks have the names of others',
    [
      marked(0, at(50, 700, 'Invoice')),
      marked(0, at(50, 680, 'Reed boat')),
      marked(1, at(300, 680, '279.00')),
      marked(2, at(50, 668, 'Paddle')),
      marked(1, at(50, 640, 'Total 327.00')),
      marked(2, at(50, 628, 'Please pay within 30 days.')),
      marked(3, at(50, 616, 'Thank you!')),
    ],
    [0, 1, 2, 3],
    'Invoice\n\nReed boat  279.00\nPaddle\n\nTotal 327.00\nPlease pay within 30 days.\nThank you!',
  ],
  [
    'half-transparent words within a line, and cells of a row',
    [
      marked(0, at(50, 700, 'Paid by')),
      marked(1, at(115, 700, 'on Friday')),
      marked(2, at(100, 670, 'Boat')),
      marked(3, at(300, 670, '279.00')),
      marked(0, at(90, 700, 'card')),
      marked(0, at(50, 670, '2 May')),
    ],
    [0, 1, 2, 3],
    'Paid by card on Friday\n\n2 May  Boat  279.00',
  ],
  [
    'a form, whose lists have a mark for their box, but none for what was chosen',
    [
      marked(0), // a line at the end of the page, which is drawn first
      [at(55, 720, '✓')],
      marked(1, at(65, 720, 'Sent')),
      marked(2, at(50, 700, 'Size')),
      marked(3),
      [at(50, 688, 'Large')],
      marked(4, at(50, 676, 'Town')),
      marked(5), // a field that is empty
      [at(42, 664, '*')],
      marked(6, at(50, 664, 'Colour')),
      marked(7),
      [at(50, 652, 'Blue')],
      marked(8, ...column(200, right)),
    ],
    [1, [2, 3], [4, 5], [6, 7], [8], 0],
    `✓ Sent\n\nSize\nLarge\nTown\n* Colour\nBlue\n${right.join('\n')}`,
  ],
  [
    'questions with a list each, whose numbers the style adds',
    [
      [at(30, 700, '1')],
      marked(0, at(50, 700, 'Town')),
      marked(1),
      [at(200, 700, 'Bern'), at(30, 688, '2')],
      marked(2, at(50, 688, 'Income')),
      marked(3),
      [at(200, 688, 'High')],
    ],
    [0, 1, 2, 3],
    '1  Town  Bern\n2  Income  High',
  ],
  [
    'a table whose style adds signs to the numbers, and a cell that has nothing else',
    [
      marked(0, at(50, 700, 'Tea')),
      marked(1, at(100, 700, '3')),
      [at(107, 700, 'kg'), at(130, 700, '£')],
      marked(2, at(135, 700, '12.00')),
      marked(3, at(50, 688, 'Salt')),
      marked(4, at(100, 688, '2')),
      [at(107, 688, 'kg'), at(130, 688, '£')],
      marked(5, at(135, 688, '1.20')),
      [at(180, 688, '✓')],
    ],
    [
      ['TR', [0], [1], [2]],
      ['TR', [3], [4], [5]],
    ],
    'Tea  3 kg  £12.00\nSalt  2 kg  £1.20  ✓',
  ],
  [
    'a choice with a mark that only tells what one of its signs stands for',
    [
      marked(0, at(50, 700, 'Boat')),
      marked(1),
      [at(80, 700, 'ໄ'), { type: 'beginMarkedContentProps', tag: 'Span' }, at(85, 700, 'ມ້')],
      [{ type: 'endMarkedContent' }, at(95, 700, 'ພາຍ')],
      marked(2, at(50, 688, 'Town')),
    ],
    [[0, 1], [2]],
    'Boat  ໄມ້ພາຍ\nTown',
  ],
  [
    'a footer that the tree leaves out, with a mark for each of its words',
    [
      marked(0, ...column(50, left)),
      marked(1, ...column(50, right, 600)),
      marked(undefined, at(50, 40, 'The letters of')),
      marked(undefined, at(125, 40, 'Ada Lovelace')),
      marked(undefined, at(185, 42, '®')),
      marked(undefined, at(195, 40, 'to her friends, page 7')),
    ],
    [0, 1],
    [...left, `\n${right[0]}`, ...right.slice(1), '\nThe letters of Ada Lovelace® to her friends, page 7'].join('\n'),
  ],
  [
    'a page as it was drawn, if its tree names only a heading',
    [marked(0, at(50, 600, 'Last')), [at(50, 700, 'One'), at(50, 688, 'Two')]],
    [0],
    'One\nTwo\n\nLast',
  ],
  [
    'a page as it was drawn, if its tree names all as one text',
    [marked(0, ...column(50, ['Ada', 'Bo', 'Cy', 'Di']), ...column(300, ['Britain', 'Sweden', 'Cyprus', 'France']))],
    [0],
    'Ada  Britain\nBo  Sweden\nCy  Cyprus\nDi  France',
  ],
])('reads %s', (_, drawn, order, text) => {
  // The groups are only there for the reader and vanish here, so a mark may begin in one and end
  // in the next, as the "Span" does. What counts is that beginnings and ends are balanced over the
  // whole case.
  expect(joinPdfTextItems(drawn.flat(), [], tree(order))).toBe(text)
})

test('what was filled in stands where the tree has its field, or by its height if that names all fields last', () => {
  const drawn = [
    marked(0, at(50, 700, 'Name')),
    marked(1, at(300, 700, 'Born')),
    marked(2, at(50, 640, 'Signed')),
  ].flat()
  // The box gives left, bottom, right and top. The angle brackets show in the result which texts
  // came from a field and not from the drawing.
  const field = (id: string, x: number, y: number) => ({ id, text: `<${id}>`, box: [x, y, x + 100, y + 14] })
  // Listed in another order than in the trees below, so a result that merely followed this list
  // would fail.
  const fields = [field('born', 300, 680), field('name', 50, 680), field('signed', 100, 637)]
  const read = (order: Order) => joinPdfTextItems(drawn, fields, tree(order))
  // Each name follows its label in the tree, so the fields are read there, although both labels
  // stand at one height. "signed" is named before its label, but its box begins at 100, behind the
  // label's end at 80, and nearly at its height: it comes second on that line.
  expect(read([0, 'name', 1, 'born', 'signed', 2])).toBe('Name\n<name>\nBorn\n<born>\n\nSigned  <signed>')
  // With all fields behind the texts, the tree doesn't tell which label they belong to, and their
  // places decide. Both labels are at 700 and both fields at 680, which gives two rows of two
  // cells.
  expect(read([0, 1, 2, 'name', 'born', 'signed'])).toBe('Name  Born\n<name>  <born>\n\nSigned  <signed>')
  // A single one behind all texts may well be that of the last.
  expect(read([2, 'signed', 0, 'name', 1, 'born'])).toBe('Signed  <signed>\nName\n<name>\nBorn\n<born>')
})
