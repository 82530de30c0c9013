/** What a prompt says when the person attached images and typed nothing. */
export function imageAnalysisPrompt(imageCount: number): string {
  return imageCount > 1 ? 'Analyze the attached images.' : 'Analyze the attached image.'
}

/** The same for documents alone. */
export const FILE_ANALYSIS_PROMPT = 'Analyze the attached files.'
