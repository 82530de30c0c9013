import type { AppPartProps } from '../shell/app-part.ts'
import { ToolServers } from './tools-servers.tsx'

/** Programs and services whose tools agents may use. They run with the desktop program. */
export const ToolsSection = ({ model, desktop }: AppPartProps) =>
  desktop ? <ToolServers key={model.cwd} folder={model.cwd} /> : null
