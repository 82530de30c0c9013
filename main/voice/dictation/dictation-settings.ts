/*
 * Keeps the choices a person has for dictation and turns whatever a file or a caller gives into
 * valid ones. Reading starts from the defaults and puts the parsed file through the same check as
 * a later change, so both obey one set of rules. The language list is both what can be offered and
 * what a given code is checked against.
 */
import { readFileSync } from 'node:fs'
import { totalmem } from 'node:os'
import type { DictationSettings } from '#shared/ipc/calls/voice.ts'
import { parseRecord, textOf } from '#shared/json/fields.ts'
import { oneOf, recordReader } from '#shared/json/readers.ts'
import { transcribeModels } from './transcribe-models.ts'

export const dictationLanguages = [
  { code: 'auto', label: 'Auto-detect (14 languages)' },
  { code: 'en', label: 'English' },
  { code: 'es', label: 'Spanish' },
  { code: 'fr', label: 'French' },
  { code: 'de', label: 'German' },
  { code: 'it', label: 'Italian' },
  { code: 'pt', label: 'Portuguese' },
  { code: 'nl', label: 'Dutch' },
  { code: 'pl', label: 'Polish' },
  { code: 'el', label: 'Greek' },
  { code: 'zh', label: 'Chinese (Mandarin)' },
  { code: 'ja', label: 'Japanese' },
  { code: 'ko', label: 'Korean' },
  { code: 'vi', label: 'Vietnamese' },
  { code: 'ar', label: 'Arabic' },
] as const

/**
 * 16 GiB. The comparison below includes the bound, so a computer that reports exactly this much
 * gets 'q8_0'.
 */
const smallMemoryBytes = 16 * 1024 ** 3

export const defaultDictationSettings: DictationSettings = {
  modelId: transcribeModels[0].id,
  mode: 'clean',
  language: 'auto',
  quant: totalmem() <= smallMemoryBytes ? 'q8_0' : 'bf16',
}

/** The settings after a change. What is no such setting changes nothing. */
export function changeDictationSettings(before: DictationSettings, change: unknown): DictationSettings {
  const read = recordReader<DictationSettings>({
    modelId: oneOf(['cohere-transcribe-2-nano', 'cohere-transcribe-2-2b'], before.modelId),
    mode: oneOf(['clean', 'verbatim'], before.mode),
    // ' DE ' becomes 'de' and is found. 'xx' finds nothing, so the language from before stays.
    language: (told) => {
      const code = textOf(told)?.trim().toLowerCase()
      return dictationLanguages.find((language) => language.code === code)?.code ?? before.language
    },
    quant: oneOf(['bf16', 'q8_0'], before.quant),
  })
  return read(change)
}

export function readDictationSettings(file: string): DictationSettings {
  // A missing file ends in the catch, because readFileSync throws for it.
  try {
    return changeDictationSettings(defaultDictationSettings, parseRecord(readFileSync(file, 'utf8')))
  } catch {
    return defaultDictationSettings // nobody has changed them yet
  }
}
