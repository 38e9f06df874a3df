import {
  childrenNamed,
  type IcsComponent,
  icsProperty,
  propertyOf,
  withParameter,
} from '../shared/icsLines.ts'
import { systemZone } from '../shared/systemZone.ts'

/**
 * Servers and calendars lose the zone whose name must be escaped in one place and quoted in the other, and one that the
 * text neither defines nor calls by its common name.
 */
export function simplifyZoneNames(calendar: IcsComponent): void {
  const simple = (name: string) => name.replace(/[\\",;:]/g, '').trim()
  const zones = new Set(
    childrenNamed(calendar, 'VTIMEZONE').map(zone => simple(propertyOf(zone, 'TZID')?.value ?? '')),
  )
  const clear = (name: string) => (zones.has(simple(name)) ? simple(name) : systemZone(simple(name)))
  const visit = (component: IcsComponent) => {
    component.properties = component.properties.map(property => {
      const { TZID } = property.params
      if (TZID && clear(TZID) !== TZID) return withParameter(property, 'TZID', clear(TZID))
      return component.name === 'VTIMEZONE' && property.name === 'TZID'
        ? icsProperty('TZID', simple(property.value))
        : property
    })
    component.children.forEach(visit)
  }
  visit(calendar)
}
