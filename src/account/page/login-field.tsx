/*
 * Draws the captioned rows of a form and the line icons in them. `Field` takes the name of an icon
 * and leaves the drawing to `LoginIcon`, which looks the name up in one table of paths. The type
 * of the names comes from that table, so an unknown icon doesn't compile.
 */
import type { ReactNode } from 'react'

/** A caption, and below it a row with an icon and the controls. The caption leads to the first of them. */
export function Field({ label, icon, children }: { label: string; icon: LoginIconName; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is among the children.
    <label className="kvrVlqLogin__field">
      <span className="kvrVlqLogin__label">{label}</span>
      <span className="kvrVlqLogin__inputWrap">
        <LoginIcon name={icon} />
        {children}
      </span>
    </label>
  )
}

/**
 * Scales the 20-unit drawing to `size`, and the line with it: at 16 pixels a width of 1.6 becomes
 * 1.6 × 16 / 20 = 1.28 pixels. It takes the text colour. Readers skip it, so the words beside it
 * must say enough.
 */
export function LoginIcon({ name, size = 16 }: { name: LoginIconName; size?: number }) {
  return (
    <svg
      className="kvrVlqLogin__icon"
      width={size}
      height={size}
      viewBox="0 0 20 20"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.6}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden
    >
      <path d={DRAWINGS[name]} />
    </svg>
  )
}

export type LoginIconName = keyof typeof DRAWINGS

/**
 * Ends with a closed circle, so that `eyeOff` can append a new `M` and draw its stroke through the
 * same eye.
 */
const EYE = 'M2 10s3-5.5 8-5.5 8 5.5 8 5.5-3 5.5-8 5.5S2 10 2 10ZM12.4 10a2.4 2.4 0 1 1-4.8 0 2.4 2.4 0 0 1 4.8 0Z'

/**
 * One path for each name, in units of the 20 × 20 view box. Steps such as `h.01` are dots: the
 * round line ends make them visible.
 */
const DRAWINGS = {
  search: 'M14 8.7a5.3 5.3 0 1 1-10.6 0 5.3 5.3 0 0 1 10.6 0ZM12.6 12.6l4 4',
  building:
    'M4 17V4.5A1.5 1.5 0 0 1 5.5 3h5A1.5 1.5 0 0 1 12 4.500V17M12 8h2.500A1.5 1.5 0 0 1 16 9.500V17M2.5 17h15M7 6.500h2M7 10h2M7 13.500h2',
  phone:
    'M7 2h6a1.5 1.5 0 0 1 1.5 1.500v13A1.5 1.5 0 0 1 13 18H7a1.5 1.5 0 0 1-1.5-1.500v-13A1.5 1.5 0 0 1 7 2ZM9 15.300h2',
  lock: 'M5.5 9h9A1.5 1.5 0 0 1 16 10.500v5a1.5 1.5 0 0 1-1.5 1.500h-9A1.5 1.5 0 0 1 4 15.500v-5A1.5 1.5 0 0 1 5.5 9ZM6.8 9V6.200a3.2 3.2 0 0 1 6.4 0V9',
  user: 'M13.2 6.200a3.2 3.2 0 1 1-6.4 0 3.2 3.2 0 0 1 6.4 0ZM3.5 17a6.5 6.5 0 0 1 13 0',
  code: 'M4 4h12a1.5 1.5 0 0 1 1.5 1.500v9A1.5 1.5 0 0 1 16 16H4a1.5 1.5 0 0 1-1.5-1.500v-9A1.5 1.5 0 0 1 4 4ZM6 10h.01M10 10h.01M14 10h.01',
  wechat:
    'M7.8 3C4.6 3 2 5.1 2 7.800c0 1.5.8 2.8 2.1 3.700l-.5 1.9 2.2-1.100c.6.2 1.3.3 2 .3M18 12.200c0-2.3-2.2-4.2-4.9-4.200s-4.9 1.9-4.9 4.2 2.2 4.2 4.9 4.200c.6 0 1.1-.1 1.7-.2l1.9 1-.5-1.700A4 4 0 0 0 18 12.200ZM6 6.500h.01M9.6 6.500h.01M11.5 11.300h.01M14.7 11.300h.01',
  eye: EYE,
  eyeOff: `${EYE}M3.5 16.500l13-13`,
  arrowRight: 'M4 10h12M11.5 5.5 16 10l-4.5 4.5',
}
