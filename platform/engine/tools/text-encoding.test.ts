/*
 * Checks that `encode`, `encodingOf` and `decode` agree: a text is written in an encoding, and
 * from the bytes alone the same encoding must be told again. The samples are short, so the guess
 * has only a few words to go by.
 */
import { expect, test } from 'vitest'
import { decode, encode, encodingOf } from './text-encoding.ts'

// The sizes show that nothing was lost or added: 14 characters at one byte each; 12 units at two
// bytes, mark included; and in UTF-8 3 bytes for the mark, 2 for "ä", 3 for "€" and 9 for the
// rest.
test.each([
  { encoding: 'windows-1252', text: '„Jäger“, 12 €\x81', size: 14 },
  { encoding: 'utf-16le', text: '\uFEFFJäger, 12 €', size: 24 },
  { encoding: 'utf-16be', text: '\uFEFFJäger, 12 €', size: 24 },
  { encoding: 'utf-8', text: '\uFEFFJäger, 12 €', size: 17 },
] as const)('$encoding is known again, and comes back as it was', ({ encoding, text, size }) => {
  const bytes = encode(text, encoding)
  expect([bytes.length, encodingOf(bytes)]).toEqual([size, encoding])
  // Node's own decoder is the judge here, not `decode`. Without `ignoreBOM` it would drop the
  // mark, and the text would differ.
  expect(new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes)).toBe(text)
})

test('old letters are those that would all be broken in UTF-8', () => {
  // Strings become UTF-8 and numbers single raw bytes, so both can be mixed in one sample.
  const of = (...bytes: (string | number)[]) =>
    encodingOf(Buffer.concat(bytes.map((part) => (typeof part === 'string' ? Buffer.from(part) : Buffer.of(part)))))
  expect(of('J', 0xe4, 'ger, Jäger')).toBe('utf-8')
  expect(of('J', 0xe4, 'ger\0')).toBe('utf-8')
  // 0xc3 begins a letter of two bytes, whose second is cut off.
  expect(of('Jäger is cut', 0xc3)).toBe('utf-8')
  expect(of('caf', 0xe9)).toBe('windows-1252')
  expect(() => encode('Jäger → 12', 'windows-1252')).toThrow(/perhaps windows-1252, has no "→"\. Find out which/)
  // The text has no mark of its own; `encode` puts one in front, by which it is known.
  expect(encodingOf(encode('Jäger', 'utf-16le'))).toBe('utf-16le')
})

test.each([
  ['windows-1250', 'Zażółć gęślą jaźń, KRÓL „Łucja”'],
  ['iso-8859-2', 'Zażółć gęślą jaźń'],
  ['windows-1251', 'Глава первая: он молчал'],
  ['koi8-r', 'Глава первая: он молчал'],
  ['windows-1253', 'Όνομα;Τηλέφωνο'],
  ['windows-1254', 'Adı;Doğum günü;Şehir'],
  ['windows-1255', 'שם המוצר;כמות'],
  ['windows-1256', 'اسم المنتج;الكمية'],
  ['windows-874', 'ชื่อสินค้า,จำนวน'],
  ['shift_jis', '商品名,数量\r\nテスト用,12\r\n食べるのは①です。'],
  ['euc-jp', 'この商品の数量を確認します。'],
  ['gbk', '产品名称,数量\n'],
  ['big5', '產品名稱,數量\n十月'],
  ['euc-kr', '제품명,수량\n'],
  ['windows-1252', 'Nom;Téléphone'],
  ['windows-1252', 'It’s 3 m³ – ¿qué pasó? Müller muß“ créée'],
  ['windows-1252', 'La città è più bella; -5 °C'],
  ['windows-1252', '// Größe in µm'],
  ['windows-1252', 'Non può: «%s» o «%s» o «%s» o «%s»'],
  ['windows-1257', 'Įmonė;Žmonių skaičius'],
] as const)('an old file in %s is told by what its words look like: %s', (encoding, text) => {
  const bytes = encode(text, encoding)
  expect([encodingOf(bytes), decode(bytes)]).toEqual([encoding, text])
})

test('rich text has no letters beyond ASCII', () => {
  // Numbers are signed and of 16 bits, and the emoji takes two units: 0xD83D is 55357, less 65536
  // makes -10179.
  expect(`${encode('{\\rtf1 Zażółć 🙂}', 'utf-8')}`).toBe(
    '{\\rtf1 Za{\\uc0\\u380}{\\uc0\\u243}{\\uc0\\u322}{\\uc0\\u263} {\\uc0\\u-10179}{\\uc0\\u-8638}}',
  )
})
