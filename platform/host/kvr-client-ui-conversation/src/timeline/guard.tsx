import { Component, type ReactNode } from 'react'

interface GuardProps {
  /** Shown as it is where the children can't be drawn. */
  source: string
  children: ReactNode
}

/** Keeps a part that can't be drawn from taking the conversation along. */
export class Guard extends Component<GuardProps, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override componentDidUpdate({ source }: GuardProps) {
    if (this.state.failed && source !== this.props.source) this.setState({ failed: false })
  }

  override render() {
    return this.state.failed ? <p className="kvr-source">{this.props.source}</p> : this.props.children
  }
}
