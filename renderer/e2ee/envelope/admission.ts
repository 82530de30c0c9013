import {
  VX3E_FLAG_HASH_SENDER_SIGNATURE,
  VX3E_FLAG_OOB_PSK,
  VX3E_KNOWN_FLAGS,
  VX3E_SUITE_ORTHOGONAL_XCP,
} from './common.ts'

/** Families of assumptions that an envelope can rest on, as bits of a mask. */
const LATTICES = 2
const CODES = 8
const KNOWN_SECRET = 16
const KNOWN_FAMILIES = 31

export interface AdmissionPolicy {
  readonly suiteId: number
  readonly flags: number
  /** At least two families that aren't banned. */
  readonly requireOrthogonal: boolean
  readonly bannedFamilyMask: number
  readonly requireHashSig: boolean
}

/** 0 when a policy allows such envelopes, else the number of the rule that it breaks. */
export function admitVx3eSuite({ suiteId, flags, requireHashSig, ...policy }: AdmissionPolicy): 0 | 1 | 2 | 3 | 4 | 5 {
  const banned = policy.bannedFamilyMask >>> 0
  const isOrthogonal = suiteId === VX3E_SUITE_ORTHOGONAL_XCP
  const hasKnownSecret = (flags & VX3E_FLAG_OOB_PSK) !== 0
  if (![0x0201, 0x0202, 0x0203, VX3E_SUITE_ORTHOGONAL_XCP].includes(suiteId)) return 1
  if (flags & ~VX3E_KNOWN_FLAGS || (hasKnownSecret && !isOrthogonal)) return 2
  if (banned > KNOWN_FAMILIES) return 3

  const families = [LATTICES, ...(isOrthogonal ? [CODES] : []), ...(hasKnownSecret ? [KNOWN_SECRET] : [])]
  const left = families.filter((family) => (banned & family) === 0)
  if (left.length === 0) return 3
  if (policy.requireOrthogonal && left.length < 2) return 4
  if (requireHashSig && (flags & VX3E_FLAG_HASH_SENDER_SIGNATURE) === 0) return 5
  if (requireHashSig && banned & KNOWN_SECRET) return 3
  return 0
}
