/*
 * Checks the point decoder against the known base point and a published key, then against
 * encodings that it must refuse.
 */
import { expect, test } from 'vitest'
import { decodeEd25519Point, ed25519BasePoint } from './ed25519-point.ts'

const decode = (hex: string) =>
  decodeEd25519Point(Uint8Array.from(hex.match(/../g) ?? [], (pair) => parseInt(pair, 16)))
/**
 * Gives 32 bytes: one, thirty times another, and a last one.
 */
const repeated = (first: string, others: string, last = others) => first + others.repeat(30) + last

test('points are read as the standard writes them', () => {
  expect(ed25519BasePoint).toMatchObject({
    x: 15112221349535400772501151409588531511454012693041857206046113283949847762202n,
    y: 46316835694926478169428394003475163141307993866256225615783033603165251855960n,
    z: 1n,
  })
  // The first public key among the standard's examples, and the same point on the other side.
  const key = 'd75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a'
  // 0x1a and 0x9a differ in the top bit alone, which holds the sign of x, so y stays and the two x
  // add up to p.
  const [point, mirrored] = [decode(key)!, decode(`${key.slice(0, -2)}9a`)!]
  expect(mirrored.y).toBe(point.y)
  expect(mirrored.x + point.x).toBe(2n ** 255n - 19n)
})

test('what is no point is refused', () => {
  const prime = repeated('ed', 'ff', '7f')
  const noSuchX = repeated('02', '00')
  const minusZero = repeated('01', '00', '80')
  // In order: 1 byte, 33 bytes, y equal to p, a y without any x, and x = 0 marked as odd.
  expect(['58', `${repeated('58', '66')}66`, prime, noSuchX, minusZero].map(decode)).toEqual(Array(5).fill(null))
})
