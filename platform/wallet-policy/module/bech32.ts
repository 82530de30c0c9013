// @ts-nocheck AssemblyScript, which has a compiler of its own
import { SCRATCH } from './areas'

/** Groups of five bits, a byte each. As many as fit into the scratch area. */
const GROUPS: usize = memory.data(4096, 8)

/** How many the last text had, without its checksum. */
export let groupCount: i32 = 0

/** What the checksum of a text comes to. Texts of the two kinds look alike. */
export const BECH32: u32 = 1
export const BECH32M: u32 = 0x2bc830a3

const CHECKSUM_GROUPS: i32 = 6
const LETTER_CASE: i32 = 0x20
const ONE: i32 = 0x31

/** Reads a text in the scratch area. Gives the length of the part before its separator, or 0 when it isn't valid. */
export function readBech32(offset: i32, length: i32, kind: u32): i32 {
  let prefix = length - 1
  while (prefix > 0 && characterAt(offset + prefix) !== ONE) prefix--
  groupCount = length - prefix - 1 - CHECKSUM_GROUPS
  if (prefix < 1 || groupCount < 0 || hasMixedCase(offset, length)) return 0

  let sum: u32 = 1
  for (let at = 0; at < prefix; at++) sum = mixed(sum) ^ (lowerAt(offset + at) >> 5)
  sum = mixed(sum)
  for (let at = 0; at < prefix; at++) sum = mixed(sum) ^ (lowerAt(offset + at) & 31)
  for (let at = prefix + 1; at < length; at++) {
    const group = groupOf(lowerAt(offset + at))
    if (group < 0) return 0
    sum = mixed(sum) ^ group
    store<u8>(GROUPS + (at - prefix - 1), <u8>group)
  }
  return sum === kind ? prefix : 0
}

export function groupAt(index: i32): i32 {
  return load<u8>(GROUPS + index)
}

/** A number of so many groups, the highest first. */
export function numberAt(index: i32, count: i32): i64 {
  let value: i64 = 0
  for (let at = index; at < index + count; at++) value = (value << 5) | groupAt(at)
  return value
}

/** Writes the bytes that whole groups hold; bits that are left over are dropped. */
export function copyBytes(index: i32, count: i32, to: usize): void {
  let bits: u32 = 0
  let held = 0
  for (let at = index; at < index + count; at++) {
    bits = ((bits << 5) | groupAt(at)) & 0xfff
    held += 5
    if (held < 8) continue
    held -= 8
    store<u8>(to++, <u8>(bits >> held))
  }
}

export function lowerAt(offset: i32): i32 {
  const character = characterAt(offset)
  return isUpper(character) ? character | LETTER_CASE : character
}

function characterAt(offset: i32): i32 {
  return load<u8>(SCRATCH + offset)
}

function isUpper(character: i32): bool {
  return character >= 0x41 && character <= 0x5a
}

function hasMixedCase(offset: i32, length: i32): bool {
  let upper = false
  let lower = false
  for (let at = offset; at < offset + length; at++) {
    const character = characterAt(at)
    if (isUpper(character)) upper = true
    else if (isUpper(character & ~LETTER_CASE)) lower = true
  }
  return upper && lower
}

/** The values of `0` to `9` and `a` to `z`; those that no text may have are -1. */
const DIGITS: usize = memory.data<i8>([15, -1, 10, 17, 21, 20, 26, 30, 7, 5])
const LETTERS: usize = memory.data<i8>([
  29, -1, 24, 13, 25, 9, 8, 23, -1, 18, 22, 31, 27, 19, -1, 1, 0, 3, 16, 11, 28, 12, 14, 6, 4, 2,
])

function groupOf(character: i32): i32 {
  if (character >= 0x30 && character <= 0x39) return load<i8>(DIGITS + (character - 0x30))
  if (character >= 0x61 && character <= 0x7a) return load<i8>(LETTERS + (character - 0x61))
  return -1
}

function mixed(sum: u32): u32 {
  const top = sum >> 25
  let next = (sum & 0x1ffffff) << 5
  if (top & 1) next ^= 0x3b6a57b2
  if (top & 2) next ^= 0x26508e6d
  if (top & 4) next ^= 0x1ea119fa
  if (top & 8) next ^= 0x3d4233dd
  if (top & 16) next ^= 0x2a1462b3
  return next
}
