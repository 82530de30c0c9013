/** The build of `quorlix-qwen4-serve` for a kind of computer. */
export interface Qwen4ServePlatform {
  readonly backend: 'metal' | 'cuda'
  readonly binaryName: string
  /** The better ones first. */
  readonly kernelFiles: readonly string[]
}

/** Null when there is none. */
export function qwen4ServePlatformSpec(platform: NodeJS.Platform, arch: string): Qwen4ServePlatform | null {
  const kernelFiles = ['qwen4-kernels-cuda.ptxb', 'qwen4-kernels-cuda.cu']
  switch (`${platform}-${arch}`) {
    case 'darwin-arm64':
      return { backend: 'metal', binaryName: 'quorlix-qwen4-serve', kernelFiles: ['qwen4-kernels.metal'] }
    case 'win32-x64':
      return { backend: 'cuda', binaryName: 'quorlix-qwen4-serve.exe', kernelFiles }
    case 'linux-x64':
    case 'linux-arm64':
      return { backend: 'cuda', binaryName: 'quorlix-qwen4-serve', kernelFiles }
    default:
      return null
  }
}
