import type { IframeHTMLAttributes, ReactNode } from 'react'
import { useEffect, useEffectEvent, useState } from 'react'

const SLOW_MS = 15_000

interface Props extends Pick<IframeHTMLAttributes<HTMLIFrameElement>, 'title' | 'src' | 'tabIndex'> {
  /** Lies over the page until it is there. */
  children: ReactNode
  onLoad?(): void
  onSlow?(): void
}

/** WeChat's page with the code to scan. It can do no more here than show itself. */
export function WechatFrame({ children, onLoad, onSlow, ...frame }: Props) {
  const [isLoaded, setLoaded] = useState(false)
  const tellOfSlowness = useEffectEvent(() => onSlow?.())
  useEffect(() => {
    if (isLoaded) return undefined
    const timer = setTimeout(() => tellOfSlowness(), SLOW_MS)
    return () => clearTimeout(timer)
  }, [isLoaded])
  return (
    <div className="kvrVlqWechatFrame">
      <iframe
        {...frame}
        width={300}
        height={400}
        sandbox="allow-scripts allow-same-origin allow-forms"
        referrerPolicy="no-referrer"
        onLoad={() => {
          setLoaded(true)
          onLoad?.()
        }}
      />
      {!isLoaded && <div className="kvrVlqWechatFrame__cover">{children}</div>}
    </div>
  )
}
