/*
 * Tests how images are read from loose input, turned into data URLs, and packed into and out of
 * the cloud's tool call.
 */
import { expect, test } from 'vitest'
import {
  decodeAttachmentsToolArgs,
  encodeAttachmentsToolArgs,
  imageDataUrl,
  normalizeImageAttachments,
  toWireImageAttachments,
} from './images.ts'

const image = { id: 'a', name: 'a.png', mimeType: 'image/png' as const, data: 'AAAA' }

test('keeps what is an image and mends what can be mended', () => {
  // 524_289 is one over the data limit and drops the image; 65_537 is one over the preview limit
  // and drops just the preview. Two images are kept before the four copies, so two of those still
  // fit.
  const given = [
    { mime_type: 'IMAGE/JPG', data: ' data:image/jpeg;base64, a-_b ', width: 640.4, height: '480' },
    { mimeType: 'image/svg+xml', data: 'AAAA' },
    { ...image, data: 'AA\nAA' },
    { ...image, data: 'A'.repeat(524_289) },
    { ...image, previewData: 'A'.repeat(65_537) },
    null,
    ...Array(4).fill(image),
  ]
  const kept = normalizeImageAttachments(given)
  expect(kept).toEqual([
    { id: 'att-1', name: 'image-1', mimeType: 'image/jpeg', data: 'a-_b', width: 640 },
    image,
    image,
    image,
  ])
  expect(imageDataUrl(kept[0]!)).toBe('data:image/jpeg;base64,a+/b')
  expect(normalizeImageAttachments('AAAA')).toEqual([])
})

test('a prompt takes as many images to the cloud as its budget holds', () => {
  const large = { ...image, data: 'A'.repeat(100_000) }
  // The large image exceeds the budget by itself and is taken out again, yet the later ones are
  // still tried.
  expect(toWireImageAttachments([large, image, image])).toEqual([image, image])
  const args = encodeAttachmentsToolArgs([{ ...large, previewData: 'BBBB' }])!
  // The preview has taken the place of the data, so the type is JPEG although the image was a PNG.
  expect(decodeAttachmentsToolArgs('attachments', args)).toEqual([{ ...image, mimeType: 'image/jpeg', data: 'BBBB' }])
  expect(encodeAttachmentsToolArgs([large])).toBeNull()
  expect(['Attachments', 'attachments'].map((tool) => decodeAttachmentsToolArgs(tool, '{'))).toEqual([[], []])
})
