/*
 * Checks that odd voice settings are bounded, replaced or dropped.
 */
import { expect, test } from 'vitest'
import { normalizeVoiceSettings } from './settings.ts'

test('settings that make no sense become those that do', () => {
  // Folding the spaces makes the first two the same word but for case, so the first stays; 60
  // letters are over the limit of 50.
  const customDictionary = ['Git  Hub', 'git hub', 'x'.repeat(60), '', 7]
  const odd = { speechRate: 3, vadSilenceCommitMs: 100, microphoneDeviceId: ' ', customDictionary, autoSpeak: 'yes' }
  expect(normalizeVoiceSettings(odd)).toEqual({
    speechRate: 1.8,
    vadSilenceCommitMs: 400,
    microphoneDeviceId: 'default',
    customDictionary: ['Git Hub'],
    autoSpeak: false,
    bargeInSensitivity: 'normal',
    silenceFiltering: true,
    removeFillerWords: false,
  })
  expect(normalizeVoiceSettings(null)).toMatchObject({ speechRate: 1, vadSilenceCommitMs: 1200 })
})
