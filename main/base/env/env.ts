/** Settings that come from the environment. Texts are trimmed; an empty one counts as not set. */

const text = (env: NodeJS.ProcessEnv, name: string) => env[name]?.trim() || undefined

/** Where pages come from instead of the built ones, in runs from source. */
export function readRendererEnvConfig(env: NodeJS.ProcessEnv = process.env) {
  return {
    /** Set by `npm run dev`. */
    devRendererUrl: text(env, 'VX_RENDERER_URL'),
    webOrigin: text(env, 'VX_WEB_ORIGIN'),
    cloudOrigin: text(env, 'VX_CLOUD_ORIGIN'),
    /** Loads the pages of the maker's site. */
    desktopLiveWeb: env.VX_DESKTOP_LIVE_WEB === '1',
    /** Never loads them. */
    desktopOffline: env.VX_DESKTOP_OFFLINE === '1',
  }
}

/** What belongs to the local Qwen4 server: one that already runs, its program, its files and its folders. */
export function readQwen4EnvConfig(env: NodeJS.ProcessEnv = process.env) {
  return {
    url: text(env, 'VX_QUORLIX_QWEN4_URL'),
    bin: text(env, 'VX_QUORLIX_QWEN4_BIN'),
    kernels: text(env, 'VX_QUORLIX_QWEN4_KERNELS'),
    modelPath: text(env, 'VX_QUORLIX_QWEN4_MODEL_PATH'),
    modelDir: text(env, 'VX_QUORLIX_QWEN4_MODEL_DIR'),
    mtpPath: text(env, 'VX_QUORLIX_QWEN4_MTP_PATH'),
    mmprojPath: text(env, 'VX_QUORLIX_QWEN4_MMPROJ_PATH'),
    chatTemplateFile: text(env, 'VX_QUORLIX_QWEN4_CHAT_TEMPLATE_FILE'),
    loraPath: text(env, 'VX_QUORLIX_QWEN4_LORA_PATH'),
    prefixCacheDir: text(env, 'QWEN4_PREFIX_CACHE_DIR'),
    cacheDir: text(env, 'QWEN4_CACHE_DIR'),
    repackCacheDir: text(env, 'QWEN4_REPACK_CACHE_DIR'),
    quorlixMaxSlots: text(env, 'QUORLIX_MAX_SLOTS'),
  }
}
