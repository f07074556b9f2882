/*
 * Gives a fixed set of Lucide icons names of their own and one common look.
 */
import Check from 'lucide-react/icons/check'
import Info from 'lucide-react/icons/info'
import LoaderCircle from 'lucide-react/icons/loader-circle'
import QrCode from 'lucide-react/icons/qr-code'
import RefreshCw from 'lucide-react/icons/refresh-cw'
import X from 'lucide-react/icons/x'

/**
 * The keys are the names that `StatusIcon` accepts, and they reach the page as `data-name`.
 */
const ICONS = { check: Check, close: X, info: Info, loading: LoaderCircle, qr: QrCode, refresh: RefreshCw }

/** How something stands, or what a button does. `loading` turns. */
export function StatusIcon({ name, size = 20 }: { name: keyof typeof ICONS; size?: number }) {
  const Icon = ICONS[name]
  return <Icon className="kvrVlqStatusIcon" data-name={name} size={size} strokeWidth={1.6} aria-hidden />
}
