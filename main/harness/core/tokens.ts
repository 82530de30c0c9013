/** A rough count, good enough to size prompts. */
export const estimateTokensFromChars = (characters: number): number => Math.ceil(Math.max(0, characters) / 4)
