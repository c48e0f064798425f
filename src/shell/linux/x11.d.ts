/** The part of the X11 client that we use; the package brings no types. */
declare module 'x11' {
  // Check `error` first: the type promises a `value` even on failure, but it can be used only when
  // `error` is null.
  type Done<T> = (error: Error | null, value: T) => void;

  export interface XClient {
    InternAtom(onlyIfExists: boolean, name: string, done: Done<number>): void;
    /** Offset and length count units of four bytes. */
    GetProperty(
      remove: 0 | 1,
      window: number,
      property: number,
      type: number,
      offset: number,
      length: number,
      done: Done<{ data: Buffer }>,
    ): void;
    ChangeProperty(mode: 0, window: number, name: number, type: number, bits: 8 | 32, data: number[]): void;
    /**
     * `to` receives the event, while `about` is the window named inside it, so the two may differ.
     * The protocol gives the message 20 bytes: five values of 32 bits or twenty of 8.
     */
    SendClientMessage(
      to: number,
      about: number,
      type: number,
      bits: 8 | 32,
      data: number[],
      eventMask?: number,
    ): void;
    GetGeometry(window: number, done: Done<{ width: number; height: number }>): void;
    /**
     * With the root window as `to`, this gives a position on the screen: point (10, 20) of a
     * window whose origin is at (300, 200) becomes (310, 220).
     */
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      done: Done<{ destX: number; destY: number }>,
    ): void;
    MoveResizeWindow(window: number, x: number, y: number, width: number, height: number): void;
    /**
     * A new `eventMask` replaces this client's earlier one for the window, so pass every wanted
     * bit together.
     */
    ChangeWindowAttributes(window: number, values: { eventMask: number }): void;
    terminate(): void;
    on(event: 'error', listener: (error: Error) => void): void;
    on(event: 'event', listener: () => void): void;
  }

  const x11: {
    createClient(done: Done<{ client: XClient; screen: [{ root: number }] }>): void;
  };
  export default x11;
}
