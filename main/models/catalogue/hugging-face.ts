/** A company may have a mirror of its own. */
const origin = () => process.env.HF_ENDPOINT?.trim().replace(/\/+$/, '') || 'https://huggingface.co'

/** The page of a repository, such as `ggml-org/Qwen4-35B-A3B-GGUF`. */
export const repositoryUrl = (repository: string): string => `${origin()}/${repository}`

/** A file of a repository, to be downloaded. */
export const repositoryFileUrl = (repository: string, path: string): string =>
  `${repositoryUrl(repository)}/resolve/main/${path}`
