/**
 * Builds a small sign-in dialog over a view and reports what the user decides through `tell`. The
 * caller gets back `show` and `remove`, which share one map of open forms keyed by view id. `show`
 * may be called again to move a form; the user's answer closes it first and is then sent with the
 * view's id.
 */
interface Place {
  x: number
  y: number
  width: number
}

/**
 * Asks the user for what a view's page wants before it opens. Runs inside the page that shows the view, in the
 * runtime's own world: it may use nothing but its argument and what a page offers.
 */
export function signInForm(tell: (...message: unknown[]) => void) {
  const forms = new Map<number, { host: HTMLElement; origin: string }>()
  const texts = navigator.language.startsWith('zh')
    ? { asks: (site: string) => `${site} 要求登录`, name: '用户名', password: '密码', cancel: '取消', enter: '登录' }
    : {
        asks: (site: string) => `${site} asks you to sign in`,
        name: 'User name',
        password: 'Password',
        cancel: 'Cancel',
        enter: 'Sign in',
      }

  // Does nothing for an id without a form, so `show` and `answer` can call it unchecked.
  const remove = (id: number) => {
    forms.get(id)?.host.remove()
    forms.delete(id)
  }

  const create = (id: number, origin: string) => {
    const host = document.createElement('div')
    // `all:initial` has to stand first, since it resets whatever is declared before it.
    host.style.cssText =
      'all:initial;position:fixed;z-index:var(--desktop-view-layer, 2147483647);display:flex;justify-content:center'
    const root = host.attachShadow({ mode: 'closed' })
    const style = new CSSStyleSheet()
    style.replaceSync(`
      form { color-scheme: light dark; box-sizing: border-box; width: min(320px, 100% - 24px); margin-top: 12px; padding: 16px;
        display: grid; gap: 12px; font: 13px/1.5 system-ui, sans-serif; border-radius: 10px; box-shadow: 0 4px 16px #0004;
        color: light-dark(#1c1e21, #eceef1); background: light-dark(#fff, #2d2f33); border: 1px solid light-dark(#dfe1e6, #3d4046) }
      b { overflow-wrap: anywhere }
      label { display: grid; gap: 4px }
      input { font: inherit; padding: 5px 8px }
      div { display: flex; justify-content: end; gap: 8px }
      button { font: inherit; padding: 4px 12px }`)
    root.adoptedStyleSheets = [style]

    const form = document.createElement('form')
    const title = document.createElement('b')
    title.textContent = texts.asks(origin.replace(/^http:\/\//, ''))
    // Appends at once, so the order of calls is the order on screen and of the Tab key.
    const field = (text: string, type: string) => {
      const label = document.createElement('label')
      const input = Object.assign(document.createElement('input'), { type, spellcheck: false, autocomplete: 'off' })
      label.append(text, input)
      form.append(label)
      return input
    }
    form.append(title)
    Object.assign(host, { role: 'dialog', ariaLabel: title.textContent })
    const name = field(texts.name, 'text')
    const password = field(texts.password, 'password')
    const buttons = document.createElement('div')
    // Without `type: 'button'` it would submit the form, as the other button does by default.
    const cancel = Object.assign(document.createElement('button'), { type: 'button', textContent: texts.cancel })
    buttons.append(cancel, Object.assign(document.createElement('button'), { textContent: texts.enter }))
    form.append(buttons)

    // Called without credentials, it tells that the user has cancelled.
    const answer = (credentials?: { username: string; password: string }) => {
      remove(id)
      tell('view', id, 'signIn', credentials)
    }
    cancel.onclick = () => answer()
    form.onsubmit = (event) => {
      // Submitting would otherwise navigate the page that shows the view.
      event.preventDefault()
      answer({ username: name.value, password: password.value })
    }
    // What is typed here is no command for the page around it.
    for (const type of ['keydown', 'keypress', 'keyup'] as const)
      form.addEventListener(type, (event) => {
        event.stopPropagation()
        // An Escape during composition belongs to the input method and must not close the form.
        if (type === 'keydown' && event.key === 'Escape' && !event.isComposing) answer()
      })
    root.append(form)
    document.documentElement.append(host)
    return { host, origin }
  }

  return {
    /** Over the view, which lies there already. */
    show: (id: number, origin: string, { x, y, width }: Place, zoom: number) => {
      // The same origin keeps its form and what has been typed; another origin gets an empty one.
      if (forms.get(id)?.origin !== origin) remove(id)
      const form = forms.get(id) ?? create(id, origin)
      forms.set(id, form)
      // Undoes the page's zoom: an `x` of 300 at zoom 1.5 becomes 200px.
      Object.assign(form.host.style, { left: `${x / zoom}px`, top: `${y / zoom}px`, width: `${width / zoom}px` })
    },
    remove,
  }
}
