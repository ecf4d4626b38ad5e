import { Video, VideoOff, type LucideIcon } from "lucide-react";
import { useCallback } from "react";
import type { NarrationOptions } from "../../../src/shared/narration/session.ts";
import { api } from "../../api.ts";
import { classes, Select, ToggleField } from "../../shell/kit/index.ts";
import type { RecorderState } from "../capture/take-recorder.ts";
import type { Access, DeviceKind } from "../capture/use-media.ts";
import { Notice } from "../layout.tsx";
import { showFailure } from "../requests.ts";

/** The stored choice while that device is there; otherwise none, which is the system's default. */
export const listedId = (devices: readonly MediaDeviceInfo[], stored: string | undefined) =>
  devices.find(({ deviceId }) => deviceId === stored)?.deviceId;

export const deviceLabel = (devices: readonly MediaDeviceInfo[], id = "default") =>
  devices.find(({ deviceId }) => deviceId === id)?.label;

interface DeviceSelectProps {
  label: string;
  icon: LucideIcon;
  placeholder: string;
  devices: readonly MediaDeviceInfo[];
  value: string | undefined;
  disabled?: boolean;
  onChange: (deviceId: string) => void;
}

export const DeviceSelect = ({ icon: Icon, placeholder, devices, ...select }: DeviceSelectProps) => (
  <div className="relative min-w-0">
    <Select
      {...select}
      placeholder={deviceLabel(devices) || placeholder}
      options={devices.map(({ deviceId, label }, index) => ({
        value: deviceId,
        label: label || `Device ${index + 1}`,
      }))}
      className="w-full pl-8!"
    />
    <Icon size={14} className="pointer-events-none absolute top-2.25 left-2.5 text-muted" />
  </div>
);

export const AccessNote = ({ kind }: { kind: DeviceKind }) => (
  <Notice>
    <p className="font-medium">{`Ostrel can't use your ${kind}.`}</p>
    <p className="text-muted">Allow it in your system privacy settings, then reopen this window.</p>
    <button
      type="button"
      onClick={() => void api.narration.openPrivacySettings(kind).catch(showFailure)}
      className="mt-1 font-medium text-accent-ink hover:underline"
    >
      Open privacy settings
    </button>
  </Notice>
);

interface CameraControlsProps {
  stream: MediaStream | undefined;
  state: RecorderState;
  recordVideo: boolean;
  access: Access;
  cameras: readonly MediaDeviceInfo[];
  cameraId: string | undefined;
  onOptions: (patch: Partial<NarrationOptions>) => void;
}

const ON_PICTURE =
  "absolute top-2 flex items-center gap-1.5 rounded-sm bg-picture-shade px-1.5 py-0.5 text-2xs font-medium text-on-picture";

export function CameraControls({
  stream,
  state,
  recordVideo,
  access,
  cameras,
  cameraId,
  onOptions,
}: CameraControlsProps) {
  const isDenied = recordVideo && access === "denied";
  const camera = stream?.getVideoTracks()[0];
  const show = useCallback(
    (video: HTMLVideoElement | null) => void (video && (video.srcObject = stream ?? null)),
    [stream],
  );
  return (
    <div className="flex min-w-0 flex-col gap-2">
      <div className="relative flex aspect-video flex-col items-center justify-center gap-1.5 overflow-hidden rounded-md bg-sunken text-xs text-muted">
        {camera ? (
          <>
            <video
              ref={show}
              autoPlay
              muted
              playsInline
              className="absolute size-full -scale-x-100 object-cover"
            />
            <span className={classes(ON_PICTURE, "left-2")}>Camera on</span>
          </>
        ) : (
          <>
            <VideoOff size={20} strokeWidth={1.5} />
            {isDenied ? "Camera access is off" : "Video is off"}
          </>
        )}
        {state === "recording" && (
          <span className={classes(ON_PICTURE, "right-2")}>
            <RecordingDot pulsing />
            REC
          </span>
        )}
      </div>
      <DeviceSelect
        label="Camera"
        icon={Video}
        placeholder={recordVideo ? "Choose a camera" : "Turn on video to choose a camera"}
        devices={cameras}
        value={cameraId ?? camera?.getSettings().deviceId}
        disabled={state !== "idle" || !recordVideo || access !== "granted"}
        onChange={(cameraId) => onOptions({ cameraId })}
      />
      <label className="flex items-start gap-2.5">
        <ToggleField
          label="Record video"
          showState={false}
          checked={recordVideo}
          disabled={state !== "idle"}
          onChange={(recordVideo) => onOptions({ recordVideo })}
        />
        <span className="text-sm">
          <span className="font-medium">Record video</span> <span className="text-muted">(optional)</span>
          <span className="block text-xs text-muted">
            Also record yourself on camera, cut in sync with the audio.
          </span>
        </span>
      </label>
      {isDenied && <AccessNote kind="camera" />}
    </div>
  );
}

export const RecordingDot = ({ pulsing }: { pulsing: boolean }) => (
  <span
    className={classes(
      "size-2 shrink-0 rounded-full",
      pulsing ? "bg-danger motion-safe:animate-pulse" : "bg-faint",
    )}
  />
);
