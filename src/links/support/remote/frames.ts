type HeaderFields = Readonly<Record<string, string>>;

/** What the till sends through the tunnel. A session id is echoed as it came. */
export type SupportTunnelFrame =
  | { t: 'hello'; name: string; version: string }
  | { t: 'opened'; sid: unknown }
  | { t: 'open_failed'; sid: unknown; error: string }
  | { t: 'ended'; sid: string; by: EndReason }
  | { t: 'head'; id: string; status: number; headers: HeaderFields }
  | { t: 'data'; id: string; b64: string }
  | { t: 'end'; id: string }
  | { t: 'fail'; id: string; status: number; error: string };

/** Staff pressed the button, or the owner switched access off. */
export type EndReason = 'cafe' | 'disabled';

/** Resolves once the frame has left the send buffer, or has been dropped with the connection. Never rejects. */
export type SendFrame = (frame: SupportTunnelFrame) => Promise<void>;
