/** A page in the column beside the conversation, whoever has opened it. */
export interface ShownPage {
  id: string
  url: string
  title: string
  loading: boolean
  canGoBack: boolean
  canGoForward: boolean
  /** Who drives it, where that may change. */
  owner?: 'agent' | 'human'
  /** The same for as long as the page is open. */
  controls: PageControls
}

export interface PageControls {
  back(): Promise<unknown>
  forward(): Promise<unknown>
  reload(): Promise<unknown>
  navigate(url: string): Promise<unknown>
  /** Opens the same page in the system's browser. */
  external(): Promise<unknown>
  close(): Promise<unknown>
  /** Lays it over an area of the column, in pixels of the column's own page. */
  place(area: { x: number; y: number; width: number; height: number }): Promise<unknown>
  show(visible: boolean): Promise<unknown>
  passTo?(owner: 'agent' | 'human'): Promise<unknown>
}
