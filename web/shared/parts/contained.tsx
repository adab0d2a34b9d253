// What can't be shown, because its data is damaged, leaves everything around it alone.
import { Component, type ReactNode } from "react";
import { Notice } from "./parts";

interface Props {
  place: string; // of what is shown: somewhere else, there may be nothing wrong
  children: ReactNode;
}

export class Contained extends Component<Props, { failed: string | null }> {
  state = { failed: null };

  componentDidCatch() {
    this.setState({ failed: this.props.place });
  }

  render() {
    if (this.state.failed !== this.props.place) return this.props.children;
    return (
      <Notice tone="bad" title="This can’t be shown.">
        <p>Some of the data for this page is damaged. The other pages still work.</p>
        <button onClick={() => this.setState({ failed: null })}>Try again</button>
      </Notice>
    );
  }
}
