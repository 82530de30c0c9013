/**
 * Types `runNpm` for TypeScript; its promise carries no result.
 */
export declare function runNpm(args: string[], options?: { cwd?: string; env?: NodeJS.ProcessEnv }): Promise<void>
