const passingStatuses: readonly (number | undefined)[] = [429, 500, 502, 503, 504]

const passingWords = [
  'high demand',
  'overloaded',
  'unavailable',
  'temporarily',
  'try again',
  'rate limit',
  'resource exhausted',
  'resource_exhausted',
  'internal error',
  'deadline exceeded',
  'ended without finish_reason',
  'incomplete-stream',
  'stream_interrupted',
  'stream interrupted before completion',
]

/** Whether a provider is likely to answer when it's asked again in a moment. */
export function isTransientProviderFailure(status: number | undefined, text: string): boolean {
  const said = text.toLowerCase()
  return passingStatuses.includes(status) || passingWords.some((words) => said.includes(words))
}
