import { flag, number, oneOf, record, text } from './fields.ts'

/** What records of the mesh have in common, wherever they are kept. */

/** How well the computer that answers is secured, the least first. */
export const MeshPrivacyTier = oneOf('auto private hardened-os bare-metal tee')
export type MeshPrivacyTier = typeof MeshPrivacyTier.Type

/** For whom a computer works, and when. */
export const EarnMode = oneOf('only_me both_me_first dedicated overnight_bare')
/** The kinds of work that an account offers. */
export const EarnClassSwitches = record(flag('drifter stoba wizard rogue builder'))

export const ForgeJobMode = oneOf('surgical_lora jsonl_finetune')
export const ForgeJobStatus = oneOf('queued running done failed')
export const ForgeJobEvent = record({
  ...number('atMs'),
  ...text('stage summary'),
  state: oneOf('done running failed pending'),
})
