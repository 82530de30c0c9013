/** A page asks for something and waits for the answer. */
export interface IdeInvokeRequest {
  /** At most 128 characters. */
  method: string
  params?: Readonly<Record<string, unknown>>
}

/** The answer, with the fields of the method beside `ok`. An invoke never fails in another way. */
export interface IdeInvokeResult {
  ok: boolean
  /** A sentence for the person or the log, when `ok` is false. */
  error?: string
  /** Which typed error ended the method, and its code. */
  errorTag?: string
  errorCode?: string
  readonly [field: string]: unknown
}
