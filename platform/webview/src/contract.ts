/**
 * Everything that the desktop web-view runtime offers. Addresses are absolute, sizes and positions are
 * in device-independent pixels, and whatever registers returns the function that undoes it.
 */

export type Release = () => void

export interface Emits<Events> {
  on<Name extends keyof Events>(event: Name, listener: (event: Events[Name]) => void): Release
  once<Name extends keyof Events>(event: Name, listener: (event: Events[Name]) => void): Release
}

/** A listener cancels by calling `cancel` before it returns. */
export interface Cancellable {
  cancel(): void
}

// ---- application

export type PathName = 'home' | 'appData' | 'userData' | 'sessionData' | 'logs' | 'crashDumps'

export interface ChildExit {
  /** "browser", or what it has started beside its pages: "GPU" or "Utility". */
  type: string
  /** Of a browser beside the application's own: the partition that it keeps. */
  name?: string
  serviceName?: string
  reason: ExitReason
  /** The browser keeps those of its own processes to itself. */
  exitCode?: number
}

export type ExitReason = 'clean-exit' | 'abnormal-exit' | 'crashed' | 'killed' | 'oom' | 'launch-failed'

export interface AppEvents {
  /** Another start of this application gives up its place and hands over what it was called with. Cancelled, it waits. */
  secondInstance: Cancellable & { arguments: string[]; workingDirectory: string; data: unknown }
  /** macOS hands over a file or folder to open. Not heard of where the runtime can't reach that. */
  openFile: Cancellable & { path: string }
  /** The last window has closed. Without a listener the application then quits. */
  windowsClosed: undefined
  /** `quit` was asked for, by the application or by the system. */
  beforeQuit: Cancellable
  /** Nothing can stop the end any more. */
  willQuit: undefined
  /** After the windows and pages that went with it. A browser starts again with the next one. */
  childGone: ChildExit
  pageCreated: Page
  /** The user turned to the application as a whole, as on its dock icon. */
  activated: undefined
}

export interface App extends Emits<AppEvents> {
  /** Decides the default user-data folder; read it before changing it. */
  name: string
  /** What its users call it, where a dialog or a notification has to name it. The name, unless it is set. */
  title: string
  /** Of the runtime's own dialogs: that of the system, unless it is set. */
  language: string
  /** For windows and dialogs that have none of their own. */
  icon: Image | undefined
  /** Whether the main module runs from a packed application. */
  readonly isPackaged: boolean
  /** Whether the main module was named on the command line, as its first argument. */
  readonly isDefaultApp: boolean
  /** What native modules build against. */
  readonly version: string
  readonly scriptVersion: string
  readonly executable: string
  readonly resourcesPath: string
  /** The executable, then what followed it. */
  readonly arguments: readonly string[]
  readonly locale: string
  readonly preferredLanguages: readonly string[]
  readonly online: boolean
  /** Without one, windows are kept in memory only, and a message box is written out and answers as if it was closed. */
  readonly hasDisplay: boolean

  path(name: PathName): string
  /** `userData` and `sessionData` must be set before the browser starts. */
  setPath(name: Exclude<PathName, 'home' | 'appData'>, path: string): void

  /**
   * False when another instance runs; it has received `data` then. Rejects when that one does not answer.
   * The browser starts with a granted lock.
   */
  requestSingleInstanceLock(data?: unknown): Promise<boolean>
  /** Rejects with one clear sentence when no browser can be found. */
  whenReady(): Promise<void>
  isReady(): boolean

  /** Asks (`beforeQuit`), closes every window, tells (`willQuit`), then exits with 0. */
  quit(): void
  /** Ends the browser, gives up the lock and ends the process. Asks nobody. */
  exit(code?: number): Promise<never>
  /** Starts the application anew once `exit` has given up the lock. */
  relaunch(args?: readonly string[]): void

  /** The number on the dock icon; where there is no dock, windows ask for attention instead. */
  setBadgeCount(count: number): void
  /** Absent on other systems, and where the runtime can't reach it. */
  readonly mac?: MacApplication
}

/** What macOS keeps for the application as a whole. */
export interface MacApplication {
  /** The user has put every window of it out of sight. */
  readonly hidden: boolean
  show(): void
  setDockIcon(icon: Image): void
  /** The whole menu bar, one item a menu. */
  setMenu(items: readonly MenuItem[]): void
}

// ---- windows

export interface WindowOptions {
  title?: string
  width?: number
  height?: number
  minWidth?: number
  minHeight?: number
  icon?: Image
  resizable?: boolean
  /** Without the system's title bar and border. */
  frameless?: boolean
  alwaysOnTop?: boolean
  skipTaskbar?: boolean
  /** A CSS colour, shown until the page paints its own. */
  background?: string
  page?: PageOptions
}

/** Pages are always sandboxed, and their scripts never share a world with a bridge script. */
export interface PageOptions {
  /** Private schemes of its own; the window then shows nothing but their pages. */
  partition?: string
  /** A script that runs before the page's own, in the main frame, while it shows `origin`. */
  bridge?: { script: string; origin: string }
}

export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

export interface WindowEvents {
  /** The user or `close` wants the window gone. */
  close: Cancellable
  closed: undefined
  /** The first document has been painted. Raised once. */
  readyToShow: undefined
  show: undefined
  hide: undefined
  focus: undefined
  blur: undefined
  minimize: undefined
  restore: undefined
  /** The page has stopped answering, and answers again. */
  unresponsive: undefined
  responsive: undefined
  /** macOS has attached a dialog to the window, and taken it away. */
  sheetBegin: undefined
  sheetEnd: undefined
}

/** A window is created hidden. Its operations act in the order in which they are called. */
export interface Window extends Emits<WindowEvents> {
  readonly id: number
  readonly page: Page
  title: string
  /** What the system and assistive technology call a window whose title is empty. */
  accessibleTitle: string
  readonly destroyed: boolean
  readonly visible: boolean
  readonly minimized: boolean
  readonly focused: boolean
  /** False while a dialog of this window is open. */
  readonly enabled: boolean
  /** The dialogs of this window. */
  readonly children: readonly { visible: boolean; modal: boolean }[]
  readonly views: readonly View[]

  /** Shows and focuses. */
  show(): void
  showInactive(): void
  hide(): void
  focus(): void
  minimize(): void
  restore(): void
  /** What would lie outside of every display is moved into the nearest one. */
  setBounds(bounds: Partial<Rectangle>): void
  flash(on: boolean): void
  addView(view: View): void
  removeView(view: View): void
  /** Like the user's close button. */
  close(): void
  /** Closes without asking anyone. */
  destroy(): void
}

export interface ViewOptions {
  /** Where its sites store things: in memory only unless its name begins with "persist:". */
  partition?: string
  /** Its page makes no sound while nobody sees it. */
  silentUnseen?: boolean
}

/**
 * A page of its own, laid over an area of a window's content. It lies above everything there, or on the layer that the
 * window's page names by its CSS property `--desktop-view-layer`.
 */
export interface View {
  readonly page: Page
  readonly visible: boolean
  setBounds(bounds: Rectangle): void
  setVisible(visible: boolean): void
  /** Gives its page the keyboard, if it is seen. */
  focus(): void
}

// ---- pages

export interface Frame {
  readonly name: string
  readonly url: string
  readonly isMain: boolean
  readonly detached: boolean
  /** It shows the browser's page about a load that failed. */
  readonly failed: boolean
  readonly children: readonly Frame[]
}

export interface Navigation extends Cancellable {
  url: string
  mainFrame: boolean
  /** The frame that will change. */
  frame: Frame
  /** The frame whose link or script asked for it. */
  initiator?: Frame
  redirect: boolean
}

export interface KeyPress {
  key: string
  code: string
  control: boolean
  shift: boolean
  alt: boolean
  meta: boolean
}

export interface PageEvents {
  /** A frame is about to leave its document, by a link, a script, a form or a redirect, never by `load`. */
  willNavigate: Navigation
  /** The page asked for a window of its own. It never gets one. */
  newWindow: { url: string }
  navigationStarted: { url: string; mainFrame: boolean; sameDocument: boolean }
  /** The main frame shows a new document. */
  navigated: { url: string }
  navigatedInPage: { url: string; mainFrame: boolean }
  loadStarted: undefined
  loadStopped: undefined
  /** The main document and what it needs have arrived. */
  loadFinished: undefined
  /** Code -3 means that something newer took this load's place. */
  loadFailed: { code: number; description: string; url: string; mainFrame: boolean }
  titleChanged: Cancellable & { title: string }
  rendererGone: { reason: ExitReason; exitCode: number }
  /**
   * The page asks by a box of the browser's own, which nobody would see, and stands still until `answer` is called.
   * Without a listener it hears what closing the box would say.
   */
  dialog: PageDialog
  /** Without a listener, a window's page saves to the user's folder for downloads; for any other page nothing is fetched. */
  download: Download
  console: { level: 'debug' | 'info' | 'warning' | 'error'; text: string }
  /** Reaches the window before the page's own listeners run. */
  keyDown: KeyPress
  mouseDown: undefined
  /** The user presses something in the page of a view, which is about to hear of it. */
  touched: undefined
  destroyed: undefined
}

export interface PageDialog {
  /** "beforeunload": the page has something unsaved, and stays unless that is answered with yes. */
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'
  message: string
  /** What a prompt already holds. */
  suggestion: string
  answer(accepted: boolean, text?: string): void
}

/** Whoever listens decides, now or later, by one of its operations. */
export interface Download {
  url: string
  /** As the page or its server calls the file. */
  name: string
  /** Resolves when the whole file lies there, in place of what did before. Rejects when it could not be fetched. */
  saveTo(file: string): Promise<void>
  /**
   * Saves it where users find what they have downloaded, under a name that is free, and answers that file. It goes on
   * when its page has closed.
   */
  keep(): Promise<string>
  /** Hears how many bytes have come, and of how many where that is known. */
  watch(listener: (received: number, total: number | undefined) => void): Release
  cancel(): void
}

export interface Page extends Emits<PageEvents> {
  readonly url: string
  readonly title: string
  readonly loading: boolean
  readonly destroyed: boolean
  readonly mainFrame: Frame
  readonly session: Session
  readonly history: { entries: readonly { url: string; title: string }[]; index: number }
  readonly canGoBack: boolean
  readonly canGoForward: boolean
  /** 0 is the natural size; every step is a factor of 1.2. */
  zoomLevel: number
  readonly zoomFactor: number
  readonly debugger: PageDebugger

  /** Settles at the end of the load. Rejects with a `LoadError`, also when the renderer dies. */
  load(url: string): Promise<void>
  reload(): void
  back(): void
  forward(): void
  /**
   * Whether a page of a view may close: one with something unsaved has its owner asked by a "dialog". Settles only when
   * that is answered, and never for a page that stands still.
   */
  mayClose(): Promise<boolean>
  /** Asks nobody. */
  close(): void
  runScript<Value = unknown>(script: string, options?: { userGesture?: boolean }): Promise<Value>
  capture(area?: Rectangle): Promise<Image>
  toggleDeveloperTools(): void
  /** One-way message to the page's bridge script. */
  send(channel: string, ...values: unknown[]): void
  /**
   * Takes keys away from the page. `choose` runs inside the page and may use nothing but its argument;
   * a key for which it answers anything goes to `act` instead of the page, or `afterPage` when that has no use for it.
   */
  interceptKeys<Choice extends string>(
    choose: (key: KeyPress) => Choice | undefined,
    act: (choice: Choice) => void,
    order?: { afterPage?: boolean },
  ): Release
}

/** The DevTools protocol of one page, beside the runtime's own use of it. */
export interface PageDebugger
  extends Emits<{
    message: { method: string; params: Record<string, unknown>; sessionId?: string }
    detached: undefined
  }> {
  readonly attached: boolean
  attach(): Promise<void>
  detach(): void
  send(method: string, params?: Record<string, unknown>, sessionId?: string): Promise<any>
}

// ---- messages between a page's bridge script and the main process

export interface MessageSender {
  page: Page
  frame: Frame
}

export interface Channels {
  /** Answers the bridge's `call`. A rejection reaches the caller with its message. */
  handle(channel: string, answer: (sender: MessageSender, ...values: any[]) => unknown): Release
  /** Hears the bridge's `send`. */
  on(channel: string, listener: (sender: MessageSender, ...values: any[]) => void): Release
}

/**
 * What a bridge script finds as the global `desktopBridge`. Values cross by copy, byte arrays included. A `Blob`
 * arrives as its bytes; large ones travel in pieces, so that neither side holds more of them than it was given.
 */
export interface Bridge {
  call(channel: string, ...values: unknown[]): Promise<any>
  send(channel: string, ...values: unknown[]): void
  listen(channel: string, listener: (...values: any[]) => void): Release
  /** Makes functions, or an object of functions, a global of the page's own world. They may take and return functions. */
  expose(name: string, api: unknown): void
  /** Runs a self-contained function in the page's own world. Functions among its arguments lead back here. */
  runInPage(run: (...values: any[]) => void, ...values: unknown[]): void
  /** The disk path of each of a page's file objects, "" where there is none. A page that has just loaded knows none. */
  pathsForFiles(files: readonly File[]): string[]
  /** The same at any time. */
  findPaths(files: readonly File[]): Promise<string[]>
}

// ---- storage sessions

export interface Cookie {
  url: string
  name: string
  value: string
  path?: string
  secure?: boolean
  httpOnly?: boolean
  sameSite?: 'none' | 'lax' | 'strict'
  /** Seconds since the epoch; without it the cookie lasts as long as the browser runs. */
  expirationDate?: number
}

export interface PermissionRequest {
  /** A page may only want to know, so that nobody should be bothered, or is about to use it. */
  kind: 'check' | 'use'
  /** "media" for the microphone and the camera, else the browser's own name ("geolocation", "midi" …). */
  permission: string
  mediaTypes: readonly ('audio' | 'video')[]
  origin: string
  page: Page
  /** Always the page's main frame: no other one gets anything. */
  frame: Frame
}

export interface PageRequest {
  page: Page
  frame: Frame
  /** "document", "script", "stylesheet", "fetch" … */
  type: string
  method: string
  url: string
}

export interface RequestOutcome extends PageRequest {
  status?: number
  /** "net::ERR_…", when no answer came. */
  error?: string
}

export interface Session {
  readonly partition: string | undefined
  /**
   * Serves `<scheme>://<host>/…` to the pages of this session as a secure origin. A partition may serve "https"
   * itself too, and its windows then show such pages; they are for work out of sight.
   *
   * Whoever asks for a range gets it, whatever the handler knows of ranges. Without one, more than 60 MiB are refused.
   */
  handleScheme(scheme: string, answer: (request: Request) => Response | Promise<Response>): Release
  removeSchemeHandler(scheme: string): void
  /** Stops each request of this session's pages that `allow` refuses. */
  allowRequests(allow: (request: PageRequest) => boolean): Release
  /** What a request for the address would carry. */
  cookies(url: string): Promise<Cookie[]>
  /** Rejects when the cookie was not stored. */
  setCookie(cookie: Cookie): Promise<void>
  removeCookie(url: string, name: string): Promise<void>
  /** Forgets what a partition in memory has stored, as also happens when the last of its pages closes. */
  clearStorage(): Promise<void>
  /**
   * Decides what the pages of this session may use. Without a decision nobody is asked, and nothing is granted but
   * the application's own pages may read the clipboard.
   */
  decidePermissions(decide: (request: PermissionRequest) => boolean | Promise<boolean>): Release
  /** `urls` begin what is observed, for example "http://127.0.0.1:8080/". */
  onCompleted(urls: readonly string[], listener: (outcome: RequestOutcome) => void): Release
  onFailed(urls: readonly string[], listener: (outcome: RequestOutcome) => void): Release
}

/** What macOS keeps from an application until its user agrees. */
export type AccessKind = 'microphone' | 'accessibility' | 'screen-recording'

export type AccessStatus = 'not-determined' | 'restricted' | 'denied' | 'granted'

// ---- dialogs, menus, tray, notifications, images, screen

export interface MessageBoxOptions {
  type?: 'info' | 'warning' | 'error' | 'question'
  title?: string
  message: string
  detail?: string
  buttons: readonly string[]
  defaultId?: number
  /** What Escape and closing the box answer. */
  cancelId?: number
  /** Buttons that can't be pressed before the end of the detail has been in sight. */
  afterReading?: readonly number[]
  /** Shows a field to type into, which holds this at first. */
  field?: string
}

export interface MessageBoxAnswer {
  response: number
  /** What stood in the field, if there was one. */
  text?: string
}

export interface OpenDialogOptions {
  title?: string
  /** What may be chosen; files when neither is set. */
  files?: boolean
  folders?: boolean
  multiple?: boolean
  /** Where to begin; else beside what was chosen last. */
  folder?: string
}

export interface MenuItem {
  type?: 'normal' | 'separator' | 'header' | 'checkbox' | 'radio'
  label?: string
  enabled?: boolean
  checked?: boolean
  submenu?: readonly MenuItem[]
  click?: () => void
  /** What the system does by itself, in the menu bar of macOS. */
  action?: StandardAction
}

export type StandardAction =
  | 'about'
  | 'closeWindow'
  | 'copy'
  | 'cut'
  | 'delete'
  | 'forceReload'
  | 'hide'
  | 'hideOthers'
  | 'minimize'
  | 'paste'
  | 'pasteAndMatchStyle'
  | 'quit'
  | 'redo'
  | 'reload'
  | 'resetZoom'
  | 'selectAll'
  | 'services'
  | 'showAll'
  | 'toggleDevTools'
  | 'toggleFullScreen'
  | 'undo'
  | 'windowFront'
  | 'windowZoom'
  | 'zoomIn'
  | 'zoomOut'

export interface Tray extends Emits<{ click: undefined }> {
  /** False where the system has no place for it. */
  isShown(): Promise<boolean>
  setToolTip(text: string): void
  setMenu(items: readonly MenuItem[]): void
  destroy(): void
}

export interface Notice {
  title: string
  body: string
  /** What a click does: some desktops show a button that is called so. */
  action?: string
}

export interface Image {
  readonly isEmpty: boolean
  readonly size: { width: number; height: number }
  /** The same picture, drawn for a denser display. */
  addRepresentation(scale: number, image: Image): void
  /** Blue, green, red, opacity: four bytes a pixel, row by row. */
  bitmap(): Buffer
  resize(size: { width: number; height: number }): Image
  png(): Buffer
}

export interface Display {
  bounds: Rectangle
  workArea: Rectangle
  scaleFactor: number
}

export type ThemeSource = 'system' | 'light' | 'dark'

// ---- newer releases of the application itself

/** What the channel file of a feed says of the newest release. */
export interface Update {
  version: string
  files: readonly UpdateFile[]
}

export interface UpdateFile {
  /** From the feed's folder on. */
  url: string
  size: number
  /** Of the file's bytes, in base64. */
  sha512: string
}

export interface UpdateProgress {
  percent: number
  transferred: number
  total: number
  bytesPerSecond: number
}
