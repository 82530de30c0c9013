/*
 * Checks the two judgements side by side on the same name and type. HEIC and SVG show where they
 * part: both are images, yet neither has a type to be sent under.
 */
import { expect, test } from 'vitest'
import { imageMimeTypeForFile, isImageFile } from './image-files.ts'

test('a file is an image by its type or by its name', () => {
  const judge = (name: string, type = '') => [isImageFile({ name, type }), imageMimeTypeForFile({ name, type })]
  expect([
    judge('Photo.JPEG'),
    judge('photo', 'image/jpg'),
    judge('photo.png', 'image/webp'),
    judge('scan.HEIC'),
    judge('logo.svg', 'image/svg+xml'),
    judge('notes.txt', 'text/plain'),
  ]).toEqual([
    [true, 'image/jpeg'],
    [true, 'image/jpeg'],
    [true, 'image/webp'],
    [true, null],
    [true, null],
    [false, null],
  ])
})
