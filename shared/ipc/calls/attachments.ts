/** What a person is about to send with a prompt. */
export interface AttachmentCalls {
  /**
   * How much text a PDF has for an agent, which reads it the same way once it is sent. With `truncated` the file goes on
   * behind that. Fails for one that can't be read, such as one with a password.
   */
  ideMeasurePdf(file: { dataBase64: string }): {
    pageCount: number
    extractedChars: number
    /** How much room that takes in a model. */
    extractedTokens: number
    truncated: boolean
  }
}
