/*
 * Runs small hand-made files through the sanitizer and compares the parts that come out. The cases
 * cover parts that must stay untouched, types that get corrected, and broken files that turn into
 * a text with the exact reason. The last two tests deal with WebP for servers that can't read it,
 * and with what happens once a model has refused a request. The samples are shared, and broken
 * ones are made by cutting bytes off their ends.
 */
import { expect, test } from 'vitest'
import { isMalformedMediaRejection, sanitizeInlineMediaInMessages, stripInlineMedia } from './sanitize-media.ts'

const png = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)
/** A frame of the given size, one scan and the end. */
const jpeg = (width = 1, height = 1) =>
  Buffer.from([
    ...[0xff, 0xd8, 0xff, 0xc0, 0, 11, 8, height >> 8, height & 255, width >> 8, width & 255, 1, 1, 0x11, 0],
    ...[0xff, 0xda, 0, 8, 1, 1, 0, 0, 0x3f, 0, 0x7f, 0xff, 0xd9],
  ])
/**
 * A picture of 1 by 1 whose trailer, the semicolon, has two zero bytes behind it, so that padding
 * is tested along with the rest. Without the last three bytes 14 are left, just enough to get past
 * the length check and fail on the trailer.
 */
const gif = Buffer.from('GIF89a\x01\x00\x01\x00\x00\x00\x00\x00;\x00\x00', 'latin1')
const pdf = Buffer.from('%PDF-1.4\n1 0 obj endobj\n%%EOF')

const url = (mime: string, bytes: Buffer) => `data:${mime};base64,${bytes.toString('base64')}`
const image = (address: string) => ({ type: 'image_url', image_url: { url: address } })
/**
 * Wraps one part in a message and gives back what has become of it.
 */
const sanitize = (part: object, options = {}) => {
  const [message] = sanitizeInlineMediaInMessages([{ role: 'user', content: [part] }], options)
  return (message as { content: object[] }).content[0]
}

test('what is well stays the same object', () => {
  const parts = [
    image(url('image/png', png)),
    image(url('image/jpg', jpeg())),
    image(url('image/gif', gif)),
    image('https://example.org/a.png'),
    { type: 'file', file: { file_data: 'https://example.org/a.pdf' } },
    { type: 'file', file: { file_data: url('application/pdf', pdf) } },
    { type: 'input_audio', input_audio: { format: 'mp3', data: Buffer.alloc(16, 1).toString('base64') } },
  ]
  const messages = [{ role: 'user', content: parts }]
  // Compares by identity, not by content: a copy with equal fields would fail. The image/jpg part
  // is in the list because that name counts as image/jpeg and needs no correction, and the sound
  // has exactly the 16 bytes that are the least allowed.
  expect(sanitizeInlineMediaInMessages(messages)).toBe(messages)
})

test('a wrong type is put right', () => {
  expect(sanitize(image(url('image/png', jpeg())))).toEqual(image(url('image/jpeg', jpeg())))
  const inline = { inlineData: { mimeType: 'image/webp', data: png.toString('base64') } }
  expect(sanitize(inline)).toMatchObject({ inlineData: { mimeType: 'image/png' } })
  // It declares no type, so application/pdf is assumed, and its data stands in the part itself
  // instead of in a file record.
  const file = { type: 'file', data: pdf.toString('base64') }
  const asImage = image(url('application/pdf', pdf))
  expect(sanitize(file, { normalizePdfFilePartsForVertex: true })).toEqual(asImage)
})

// Each row gives the part, the name that the text should show and the reason. Where a file can't
// be recognised by its content, the declared type chooses the check: 20 bytes of 1 sent as
// image/gif fail on the GIF header. The side of 40000 is above the limit of 32768, and AAAA
// decodes to 3 bytes.
test.each([
  [image(url('image/png', png.subarray(0, -12))), 'image/png', 'truncated PNG (missing IEND chunk)'],
  [image(url('image/jpeg', jpeg().subarray(0, -2))), 'image/jpeg', 'truncated JPEG (missing EOI marker)'],
  [image(url('image/jpeg', jpeg(40_000))), 'image/jpeg', 'invalid JPEG dimensions'],
  [image(url('image/gif', gif.subarray(0, -3))), 'image/gif', 'truncated GIF (missing trailer)'],
  [image(url('application/pdf', pdf.subarray(0, -2))), 'application/pdf', 'truncated PDF (missing %%EOF)'],
  [image(url('image/gif', Buffer.alloc(20, 1))), 'image/gif', 'invalid GIF header'],
  [image('data:image/png;base64,a-_='), 'image/png', 'invalid or empty base64 data'],
  [image('data:text/plain,hello'), 'unknown', 'malformed data URL (expected base64 encoding)'],
  [
    image(url('text/plain', Buffer.from('hello'))),
    'text/plain',
    'unsupported or unrecognized media format (text/plain)',
  ],
  [{ type: 'input_audio', input_audio: { data: 'AAAA' } }, 'audio/wav', 'truncated media file'],
  [{ type: 'image_url' }, 'image_url', 'missing image_url.url'],
])('$1: $2', (part, what, reason) => {
  expect(sanitize(part)).toEqual({
    type: 'text',
    text: `[Attachment omitted: ${what} could not be decoded (${reason}).]`,
  })
})

test('servers that read no WebP get a word in its place', () => {
  // The sizes agree with each other: 28 bytes in all, a RIFF size of 20 (hex 14) and a chunk of 8
  // bytes behind the first 20.
  const webp = image(url('image/webp', Buffer.from('RIFF\x14\0\0\0WEBPVP8 \x08\0\0\0\0\0\0\0\0\0\0\0', 'latin1')))
  expect(sanitize(webp)).toEqual(webp)
  expect(sanitize(webp, { omitWebp: true })).toMatchObject({ text: expect.stringContaining('Convert it to PNG') })
})

test('all media are left out when the model has refused them', () => {
  // The media part holds no data at all, since its type is enough for it to be replaced.
  const messages = [{ role: 'user', content: [{ type: 'text', text: 'Look' }, { type: 'media' }] }]
  expect(stripInlineMedia(messages, 'refused')).toEqual([
    {
      role: 'user',
      content: [
        { type: 'text', text: 'Look' },
        { type: 'text', text: '[Attachment omitted: media could not be decoded (refused).]' },
      ],
    },
  ])
  expect(isMalformedMediaRejection(400, 'INVALID_ARGUMENT: the image could not be read')).toBe(true)
  expect(isMalformedMediaRejection(400, 'INVALID_ARGUMENT: temperature')).toBe(false)
  // The words would match, but a status other than 400 is never taken for a refused medium.
  expect(isMalformedMediaRejection(415, 'invalid image')).toBe(false)
})
