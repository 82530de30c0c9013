/*
 * Checks that recovery keys are read leniently but not with typing errors, that a key slot opens
 * only with the right secret, account and epoch, and that a history box refuses the key of its own
 * epoch. The slot and box tests share one content object, with a single key pair and epoch secret.
 */
import { expect, test } from 'vitest'
import { createPurePqcProvider } from '../primitives/pure-pqc-provider.ts'
import { randomBytes } from '../primitives/secret-bytes.ts'
import { sealEpochHistoryBox } from './history-box.ts'
import { openPasskeyPrfSlot, openRecoveryKitSlot, sealPasskeyPrfSlot, sealRecoveryKitSlot } from './key-slots.ts'
import { decodeBase32Fixed, decodeRecoveryKey, formatRecoveryKey, generateRecoveryKey } from './recovery-key.ts'

const TYPO = 'Recovery key checksum verification failed (check for typos)'

test('a recovery key is read as people type it', () => {
  for (let turn = 0; turn < 20; turn++) {
    const { rawKey32, formatted } = generateRecoveryKey()
    expect(formatted).toMatch(/^VX(-[0-9A-HJKMNP-TV-Z]{5}){11}$/)
    // The alphabet has no O or L, so these must be read as the digits that they look like.
    const typed = formatted.toLowerCase().replaceAll('0', 'o').replaceAll('1', 'l')
    // In turn: as typed, with spaces, unbroken, without `VX-`, and with surplus zeros at the end.
    const ways = [
      typed,
      ` ${typed.replaceAll('-', ' ')} `,
      typed.replaceAll('-', ''),
      formatted.slice(3),
      `${formatted}00`,
    ]
    for (const way of ways) expect(decodeRecoveryKey(way)).toEqual(rawKey32)
  }
})

test('a recovery key with a typing error is told apart from a wrong one', () => {
  const formatted = formatRecoveryKey(new Uint8Array(32).fill(7))
  const at = (index: number, character: string) => formatted.slice(0, index) + character + formatted.slice(index + 1)
  // Index 9 is the first character of the second group. The choice between `Z` and `Y` makes sure
  // that the text really changes.
  expect(() => decodeRecoveryKey(at(9, formatted[9] === 'Z' ? 'Y' : 'Z'))).toThrow(TYPO)
  // Index 67 is the last character. 55 characters of 5 bits make 275, and 34 bytes need 272, so
  // its last 3 bits are spare. `1` and `2` set one of those, which must be refused as well.
  expect(() => decodeRecoveryKey(at(67, formatted[67] === '1' ? '2' : '1'))).toThrow(TYPO)
  expect(() => decodeRecoveryKey(`${formatted}1`)).toThrow(TYPO)
  expect(() => decodeRecoveryKey(at(9, 'U'))).toThrow('Invalid recovery key character: U')
  // 54 characters hold 270 bits, which is only 33 whole bytes.
  expect(() => decodeRecoveryKey(formatted.slice(0, -1))).toThrow('decoded 33 bytes, expected 34')
  // `Z` is 11111 and `W` is 11100: the first 8 bits make 0xff and the two left over are zero.
  expect(decodeBase32Fixed('ZW', 1)).toEqual(Uint8Array.of(0xff))
})

const aikKeyPair = createPurePqcProvider().generateSigKeyPair('ed25519-ml-dsa-65')
const content = { accountId: 'acct_1', epoch: 4, ask32: randomBytes(32), aikKeyPair }

test('a slot opens with its secret, for its account and epoch', () => {
  const { formatted: recoveryKey, rawKey32 } = generateRecoveryKey()
  const envelopeB64 = sealRecoveryKitSlot({ ...content, recoveryKey })
  // Sealed with the written form and opened with the raw bytes, so both must lead to the same key.
  const place = { envelopeB64, recoveryKey: rawKey32, accountId: 'acct_1' }
  expect(openRecoveryKitSlot(place)).toEqual(content)
  // The epoch is only in the associated data, so a wrong one fails at authentication. The account
  // also goes into the key, so a wrong one fails earlier, at the key commitment.
  expect(() => openRecoveryKitSlot({ ...place, expectedEpoch: 3 })).toThrow('AEAD authentication failed')
  expect(() => openRecoveryKitSlot({ ...place, accountId: 'acct_2' })).toThrow('key commitment verification failed')
  const other = generateRecoveryKey().formatted
  expect(() => openRecoveryKitSlot({ ...place, recoveryKey: other })).toThrow('key commitment verification failed')

  const prfOutput32 = randomBytes(64)
  const slot = { envelopeB64: sealPasskeyPrfSlot({ ...content, prfOutput32 }), accountId: 'acct_1' }
  expect(openPasskeyPrfSlot({ ...slot, prfOutput32, expectedEpoch: 4 })).toEqual(content)
  // All 64 bytes go into the key, so the first 32 alone don't open the slot.
  expect(() => openPasskeyPrfSlot({ ...slot, prfOutput32: prfOutput32.subarray(0, 32) })).toThrow('key commitment')
  expect(() => openPasskeyPrfSlot({ ...slot, prfOutput32: rawKey32.subarray(1) })).toThrow('at least 32 bytes (got 31)')
})

test('a box holds only the keys of earlier epochs', () => {
  const box = { accountId: 'acct_1', targetEpoch: 4, askCurrent32: content.ask32 }
  // Epoch 4 is the target itself, one past the last that is allowed.
  const priorEpochKeys = new Map([[4, content.ask32]])
  expect(() => sealEpochHistoryBox({ ...box, priorEpochKeys })).toThrow('Invalid prior epoch 4 for EpochHistoryBox(4)')
})
