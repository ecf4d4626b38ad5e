import type { CSSProperties } from "react";

/** Stands in the picture where something couldn't be drawn. */
export function ErrorCard({
  kind,
  title,
  message,
  fontSize,
}: {
  kind: string;
  title?: string;
  message: string;
  fontSize: CSSProperties["fontSize"];
}) {
  return (
    <div className="qx-clip-error" style={{ fontSize }}>
      <div className="qx-clip-error__kind">{kind}</div>
      {title && <div className="qx-clip-error__title">{title}</div>}
      <div className="qx-clip-error__message">{message}</div>
    </div>
  );
}
