export const truncationRecoveryMark = '[Stream Truncation Recovery]'

/** Says why a call that writes never ran, and how it will work. Goes below the call's result. */
export const truncationRecoveryText = `${truncationRecoveryMark} The previous \`write\` or \`edit\` call did not fail on disk: your own output stream timed out or was cut in the middle of the JSON, before the finish reason arrived, because the single tool-call payload was too large for one window of the response stream. Do not retry the same monolithic \`write\`. First create a concise initial file of at most 150 lines, then append or expand its sections step by step with \`edit\`.`

/** The same as a note of the program. */
export const streamTruncationRecoveryReminder = (): string =>
  `<system-reminder>\n${truncationRecoveryText}\n</system-reminder>`
