/**
 * The switches of smoke runs, in which the program plays through scenarios by itself. They leave the environment as
 * soon as this module loads, so that no shell, server or agent that the program starts inherits them. That's why it
 * imports nothing, and why the entry imports it before anything else.
 */

type Environment = Record<string, string | undefined>

export type SmokeEnv = ReturnType<typeof parseSmokeEnv>

export function parseSmokeEnv(env: Environment) {
  const on = (name: string) => env[name] === '1'
  const text = (name: string) => env[name]?.trim() || undefined
  return {
    /** This is a smoke run: windows stay hidden, and the program quits after its scenarios. */
    exit: on('VX_SMOKE_EXIT'),
    subq: on('VX_SMOKE_SUBQ'),
    fireworks: on('VX_SMOKE_FIREWORKS'),
    ergoLocal: on('VX_SMOKE_ERGO_LOCAL'),
    qwen4Local: on('VX_SMOKE_QWEN4_LOCAL'),
    qwen4ScreenshotDir: text('VX_SMOKE_QWEN4_SCREENSHOT_DIR'),
    swarmUi: on('VX_SMOKE_SWARM_UI'),
    swarmScreenshotDir: text('VX_SMOKE_SWARM_SCREENSHOT_DIR'),
    voice: on('VX_SMOKE_VOICE'),
    voiceCoding: on('VX_SMOKE_VOICE_CODING'),
    dictation: on('VX_SMOKE_DICTATION'),
    isolation: on('VX_SMOKE_ISOLATION'),
    agentTavik: on('VX_SMOKE_AGENT_TAVIK'),
    fastPath: on('VX_SMOKE_FASTPATH'),
    splitRouting: on('VX_SMOKE_SPLIT_ROUTING'),
    splitHost: text('VX_SMOKE_SPLIT_HOST'),
    tbench: on('VX_SMOKE_TBENCH'),
    tbenchVideoPath: text('VX_SMOKE_TBENCH_VIDEO_PATH'),
    tbenchTask: text('VX_SMOKE_TBENCH_TASK'),
    surgicalLora: on('VX_SMOKE_SURGICAL_LORA'),
    surgicalLoraScreenshotDir: text('VX_SMOKE_SURGICAL_LORA_SCREENSHOT_DIR'),
    surgicalLoraSourcePath: text('VX_SMOKE_SURGICAL_LORA_SOURCE_PATH'),
  }
}

/** Reads the switches and removes them, misspelt ones too. */
export function takeSmokeEnv(env: Environment): SmokeEnv {
  const smoke = parseSmokeEnv(env)
  for (const name of Object.keys(env)) {
    if (name.startsWith('VX_SMOKE_')) delete env[name]
  }
  return smoke
}

const atStart = takeSmokeEnv(process.env)

/** What the program was started with, or the environment's current switches when a scenario has set them again. */
export function getSmokeEnv(): SmokeEnv {
  return process.env.VX_SMOKE_EXIT === undefined ? atStart : parseSmokeEnv(process.env)
}

export function isSmokeExit(): boolean {
  return getSmokeEnv().exit
}
