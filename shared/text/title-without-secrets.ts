import { redactSecrets } from './redact.ts'

const spokenPassword = /(\bpassword(?:\s+is\b|\s*[:=])\s*)("[^"]*"|\S+)/gi

/** A chat's title stands on the screen for whoever looks on, so a password that its first prompt holds is left out. */
export const titleWithoutSecrets = (title: string): string => redactSecrets(title).replace(spokenPassword, '$1…')
