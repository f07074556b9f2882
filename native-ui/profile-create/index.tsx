/*
 * Shows a form for the name of a new profile and reports the answer by navigating to an address.
 * submit sends the trimmed name, and cancel sends an address without one. An error can come from
 * the form's own check or from outside by an event; both go through the same state, which typing
 * clears.
 */
import Plus from 'lucide-react/icons/plus'
import X from 'lucide-react/icons/x'
import type { SubmitEvent } from 'react'
import { useEffect, useRef, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { NativeUiAlert, NativeUiAlertDescription } from '../kit/alert.tsx'
import { NativeUiButton } from '../kit/button.tsx'
import { NativeUiInput } from '../kit/input.tsx'

const TEXTS = {
  en: {
    heading: 'Create and start a Profile',
    description: 'Create a web-capable Profile and select it for the next Desktop start.',
    label: 'Profile name',
    placeholder: 'For example: work',
    start: 'Create and Start',
    cancel: 'Cancel',
    empty: 'Enter a Profile name.',
  },
  zh: {
    heading: '创建并启动配置',
    description: '创建一个可用于桌面界面的配置，并在下一次启动时使用。',
    label: '配置名称',
    placeholder: '例如：work',
    start: '创建并启动',
    cancel: '取消',
    empty: '请输入配置名称。',
  },
}

/**
 * Any other value, or none, gives English.
 */
const locale = new URLSearchParams(location.search).get('locale') === 'zh' ? 'zh' : 'en'
const texts = TEXTS[locale]
document.documentElement.lang = locale
// ProfileCreate is hoisted, but it reads texts when it is drawn, so this has to come after that
// constant.
createRoot(document.getElementById('root')!).render(<ProfileCreate />)

/**
 * The field keeps its own value and submit reads it through the ref, so drawing an error leaves
 * what was typed.
 */
function ProfileCreate() {
  const input = useRef<HTMLInputElement>(null)
  const [error, setError] = useState('')

  useEffect(() => {
    const fail = ({ detail }: CustomEventInit<unknown>) => {
      if (typeof detail !== 'string') return
      setError(detail)
      // Puts the user back in the field that has to be corrected.
      input.current?.focus()
    }
    addEventListener('kvr-profile-create-error', fail)
    return () => removeEventListener('kvr-profile-create-error', fail)
  }, [])

  // The main process stops every navigation of this window and reads its address.
  const submit = (event: SubmitEvent) => {
    // Otherwise the browser would submit the form itself and load the page again.
    event.preventDefault()
    // " my work " is sent as name=my+work, while a name of spaces alone counts as empty.
    const name = input.current!.value.trim()
    if (name) location.href = `kvr-profile-create://submit?${new URLSearchParams({ name })}`
    else setError(texts.empty)
  }
  // Its button keeps the kit's type "button", so a click on it doesn't submit the form as well.
  const cancel = () => {
    location.href = 'kvr-profile-create://cancel'
  }

  return (
    <form onSubmit={submit}>
      <h1>{texts.heading}</h1>
      <p>{texts.description}</p>
      <label htmlFor="profile-name">{texts.label}</label>
      <NativeUiInput
        ref={input}
        id="profile-name"
        placeholder={texts.placeholder}
        maxLength={255}
        autoFocus
        aria-invalid={error !== ''}
        onChange={() => setError('')}
      />
      {error && (
        <NativeUiAlert variant="destructive" aria-live="polite">
          <NativeUiAlertDescription>{error}</NativeUiAlertDescription>
        </NativeUiAlert>
      )}
      <footer>
        <NativeUiButton variant="outline" onClick={cancel}>
          <X size={14} aria-hidden />
          {texts.cancel}
        </NativeUiButton>
        <NativeUiButton type="submit">
          <Plus size={14} aria-hidden />
          {texts.start}
        </NativeUiButton>
      </footer>
    </form>
  )
}
