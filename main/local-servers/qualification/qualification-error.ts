/** A model couldn't be tested at all. One that has failed its tests has a receipt that says so. */
export class ModelQualificationError extends Error {
  readonly _tag = 'ModelQualificationError'
}
