/*
 * Shows whether the world is open at the moment and lets managers set weekly opening hours. The
 * form's texts and chosen days stay in the hud until Save hours turns them into a schedule; only
 * then does the game hear of them. The row at the top is worked out from the saved manifest, so it
 * doesn't move while somebody types.
 */
import type { WorldManifest } from '../../world/model.ts'
import { evaluateWorldSchedule } from '../../world/open-hours.ts'
import { Button, Field, Fields, Row, ring, Section } from '../blocks.tsx'
import type { Hud } from '../hud-model.ts'
import { scheduleFromForm, withDayToggled } from '../open-hours-form.ts'

/**
 * The position is the day's number, from 0 for Sunday, and is what openDays stores. Pressing 'Wed'
 * toggles 3, so the order must stay.
 */
const days = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat']

/** When the world is open. */
export const OpenHoursSection = ({ hud, manages }: { hud: Hud; manages: boolean }) => {
  const { manifest } = hud.game.world
  // Guests see hours only when there are some to keep to; managers always see the section, as this
  // is where they set them.
  if (!manages && manifest.accessState !== 'scheduled') return null
  const save = () =>
    hud.act(({ game }) => {
      // Gives undefined when the form can't make a schedule, such as with no day chosen or with
      // closing before opening. Nothing is saved then and the player gets a warning.
      const schedule = scheduleFromForm(hud.texts, hud.openDays)
      if (schedule) game.setWorldSchedule(schedule, true)
      else game.notify('Check open hours', 'warn')
    })
  return (
    <Section title="Hours">
      <Row {...accessNow(manifest, hud.nowMs)} detail={manifest.schedule?.timezone} />
      {manages && (
        <>
          <Fields>
            {days.map((label, day) => (
              <Button
                key={label}
                label={label}
                pressed={hud.openDays.includes(day)}
                onPress={() => hud.choose({ openDays: withDayToggled(hud.openDays, day) })}
              />
            ))}
          </Fields>
          <Fields>
            <Field hud={hud} field="opensAt" label="Open time" kind="time" />
            <Field hud={hud} field="closesAt" label="Close time" kind="time" />
            <Field hud={hud} field="timeZone" label="Timezone" placeholder="UTC" />
            <Field
              hud={hud}
              field="warningMinutes"
              label="Warning minutes"
              placeholder="5"
              kind="number"
              range={{ min: 0, max: 60 }}
            />
          </Fields>
          <Fields>
            <Button label="Save hours" onPress={save} />
            {manifest.accessState === 'scheduled' && (
              <Button label="Always open" onPress={() => hud.act(({ game }) => game.setAccessState('open'))} />
            )}
          </Fields>
        </>
      )}
    </Section>
  )
}

/**
 * The order counts: a locked or open world is reported as such even if its manifest still has a
 * schedule. Only after those two is the schedule asked, and a world without one counts as closed.
 */
function accessNow({ accessState, schedule }: WorldManifest, nowMs: number) {
  if (accessState === 'locked') return { ring: ring.warn('Locked'), label: 'Locked' }
  if (accessState === 'open') return { ring: ring.ok('Open'), label: 'Always open' }
  if (!schedule) return { ring: ring.warn('Closed'), label: 'Closed' }
  const { isOpen, inClosingWarning, summary } = evaluateWorldSchedule(schedule, nowMs)
  if (!isOpen) return { ring: ring.warn('Closed'), label: summary }
  // The closing warning matters only while the world is open, so it is read after the closed case
  // has returned.
  return { ring: inClosingWarning ? ring.warn('Closing') : ring.ok('Open'), label: summary }
}
