import { CLOUD_ORIGIN } from '#shared/net/cloud-origins.ts'

const path = '/api/v1/inference'

/** Where requests to cloud models go: the address that was set, else the one below the API's origin. */
export function resolveCloudInferenceUrl(apiOrigin: string, inferenceUrl?: string): string {
  if (inferenceUrl?.trim()) return inferenceUrl.trim()
  const origin = apiOrigin.trim().replace(/\/+$/, '') || CLOUD_ORIGIN
  return origin.endsWith(path) ? origin : origin + path
}
