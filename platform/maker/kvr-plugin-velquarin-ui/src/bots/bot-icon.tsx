import type { ShownBot } from '@velquarin/vlq-qz-bot/client'
import Armchair from 'lucide-react/icons/armchair'
import Bean from 'lucide-react/icons/bean'
import Cat from 'lucide-react/icons/cat'
import Droplet from 'lucide-react/icons/droplet'
import Fish from 'lucide-react/icons/fish'
import Gem from 'lucide-react/icons/gem'
import Grape from 'lucide-react/icons/grape'
import Hexagon from 'lucide-react/icons/hexagon'
import Z from 'lucide-react/icons/letter-z'
import Magnet from 'lucide-react/icons/magnet'
import Moon from 'lucide-react/icons/moon'
import Nut from 'lucide-react/icons/nut'
import Orbit from 'lucide-react/icons/orbit'
import Plus from 'lucide-react/icons/plus'
import Rabbit from 'lucide-react/icons/rabbit'
import RadioTower from 'lucide-react/icons/radio-tower'
import Squircle from 'lucide-react/icons/squircle'
import Star from 'lucide-react/icons/star'
import Torus from 'lucide-react/icons/torus'
import Waves from 'lucide-react/icons/waves'

const SHAPES = new Map([
  ['whale', Fish],
  ['star', Star],
  ['moon', Moon],
  ['wave', Waves],
  ['squircle', Squircle],
  ['zed', Z],
  ['hex', Hexagon],
  ['gumdrop', Droplet],
  ['peanut', Bean],
  ['saucer', Orbit],
  ['bunny', Rabbit],
  ['kitty', Cat],
  ['beacon', RadioTower],
  ['plus', Plus],
  ['magnet', Magnet],
  ['acorn', Nut],
  ['pebbles', Grape],
  ['cushion', Armchair],
  ['ring', Torus],
  ['gem', Gem],
])

const COLORS = new Map([
  ['kestrove', '#4f5bd5'],
  ['charcoal', '#3b4048'],
  ['graphite', '#5c636e'],
  ['rose', '#d9557c'],
  ['sky', '#3593cc'],
  ['tangerine', '#e0702a'],
  ['cobalt', '#2b59c3'],
  ['black', '#1d1f23'],
  ['brown', '#8a5a3c'],
  ['red', '#d04545'],
  ['orange', '#d97b16'],
  ['yellow', '#b98a0b'],
  ['green', '#2c8f52'],
  ['cyan', '#1b8d9c'],
  ['blue', '#3577e5'],
  ['violet', '#7d55d8'],
  ['magenta', '#bd3f9f'],
  ['gray', '#767c85'],
  ['aurora', 'linear-gradient(135deg, #2aa58f, #7d55d8)'],
])

/** Nothing but these pictures and colours is ever shown, whatever a bot brings along. */
export function BotIcon({ shape, color }: ShownBot['icon']) {
  const Shape = SHAPES.get(shape) ?? Star
  const background = COLORS.get(color) ?? (/^#[0-9a-f]{6}$/i.test(color) ? color : COLORS.get('cobalt'))
  return (
    <span className="velquarin-bot-icon" style={{ background }}>
      <Shape size={20} aria-hidden />
    </span>
  )
}
