/**
 * What every screen is made of. Screens take their controls, fields and small views from here, and their colours,
 * sizes and motion from `styles/theme.css`; only this folder knows the control library.
 */

// A page: both providers and the notices stand once around its screens.
export { ThemeProvider, useTheme, type Theme, type ThemePreference } from "./controls/theme.tsx";
export { Toaster, toast } from "./controls/toast.tsx";
export { HoverTooltip, Tooltip, TooltipProvider, type TooltipProps } from "./controls/tooltip.tsx";
export { useWidth } from "./controls/width.ts";

// Buttons
export { AppMenuButton } from "./controls/app-menu-button.tsx";
export { Button, IconButton, type ButtonProps, type IconButtonProps } from "./controls/button.tsx";
export { CopyButton, type CopyButtonProps } from "./fields/read-only-field.tsx";

// What opens above a screen
export { CommandDialog, type CommandDialogProps } from "./controls/command-dialog.tsx";
export type { Command } from "./controls/command-list.tsx";
export { ConfirmDialog, type Confirmation } from "./controls/confirm-dialog.tsx";
export { Dialog, type DialogProps } from "./controls/dialog.tsx";
export {
  ContextMenu,
  Menu,
  MenuCheck,
  MenuChoice,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  SubMenu,
  type ContextMenuProps,
  type MenuCheckProps,
  type MenuChoiceProps,
  type MenuItemProps,
  type MenuProps,
} from "./controls/menu.tsx";
export { Popover, type PopoverProps } from "./controls/popover.tsx";

// Choosing
export {
  Checkbox,
  Choice,
  Choices,
  type CheckboxProps,
  type ChoiceProps,
  type ChoicesProps,
} from "./controls/choice.tsx";
export { Select, type SelectOption, type SelectProps } from "./controls/select.tsx";
export { Tabs, type TabsProps } from "./controls/tabs.tsx";

// Inputs of dialogs and settings
export { ownEscape } from "./fields/draft.ts";
export { FormField, Input, TextArea, type FormFieldProps } from "./fields/form.tsx";

// Fields of property panels
export {
  SegmentedField,
  ToggleField,
  type SegmentedFieldProps,
  type ToggleFieldProps,
} from "./fields/choice-fields.tsx";
export { ColorField, isHexColour, type ColorFieldProps } from "./fields/color-field.tsx";
export { Knob, KnobGrid, type KnobProps } from "./fields/knob.tsx";
export {
  fieldClass,
  fieldShellClass,
  monoClass,
  rowGridClass,
  rowIconButtonClass,
  rowLabelClass,
} from "./fields/look.ts";
export { NumberField, parseNumber, type NumberFieldProps } from "./fields/number-field.tsx";
export { usePointerScrub, type PointerScrubOptions, type ScrubMove } from "./fields/pointer-scrub.ts";
export { ReadOnlyField, type ReadOnlyFieldProps } from "./fields/read-only-field.tsx";
export { InspectorRow, InspectorSection, SectionNote } from "./fields/section.tsx";
export { Slider, SliderField, type SliderFieldProps, type SliderProps } from "./fields/slider-field.tsx";
export {
  TextAreaField,
  TextField,
  type TextAreaFieldProps,
  type TextFieldProps,
} from "./fields/text-field.tsx";

// Saying something
export { AppLogo, type AppLogoProps } from "./controls/logo.tsx";
export { Badge, Keys, Meter, Progress, type Tone } from "./controls/marks.tsx";
export {
  Banner,
  DropOverlay,
  EmptyState,
  type BannerProps,
  type EmptyStateProps,
} from "./controls/messages.tsx";
export { GeneratingNotice } from "./stage/generating-notice.tsx";
export { StageEmptyState, type StageEmptyStateProps } from "./stage/stage-empty-state.tsx";
export { Centered, Spinner } from "./controls/spinner.tsx";

// Laying out a screen
export { SplitPane, type SplitPaneProps } from "./controls/split-pane.tsx";
export {
  DensityContext,
  InlineAction,
  useToolbarDensity,
  ViewToolbar,
  type ToolbarAction,
  type ViewToolbarProps,
} from "./toolbar/view-toolbar.tsx";
export { DENSITIES, useFittedDensity, type Density } from "./toolbar/fitted-density.ts";

// Video formats
export { AspectThumb, type AspectThumbProps } from "./formats/aspect-thumb.tsx";
export { CustomSize, type CustomSizeProps } from "./formats/custom-size.tsx";
export { FormatList, type FormatListProps } from "./formats/format-list.tsx";
export { PrimaryFormatPicker, type PrimaryFormatPickerProps } from "./formats/primary-format-picker.tsx";

// Players and waveforms
export { AudioPlayer, type AudioItem, type AudioState } from "./audio/audio-player.ts";
export {
  AudioPlayButton,
  AudioPlayerProvider,
  reportUnplayable,
  useAudioPlayer,
  useAudioState,
  useAudioTime,
} from "./audio/context.tsx";
export { formatClock } from "./preview/clock.ts";
export { MediaPreview, type MediaPreviewProps } from "./preview/media-preview.tsx";
export {
  audioFetchUrl,
  downsamplePeaks,
  layerLevel,
  loadFilePeaks,
  mixToMono,
  nodeWaveform,
  peakBetween,
  volumeBetween,
  type FilePeaks,
  type WaveformBars,
} from "./preview/peaks.ts";
export {
  ComponentPlayer,
  PreviewDialog,
  type PreviewDialogProps,
  type PreviewRequest,
} from "./preview/preview-dialog.tsx";
export { previewKindFor, type PreviewKind } from "./preview/preview-kind.ts";
export {
  PlayButton,
  PreviewPlayer,
  type PlayButtonProps,
  type PlayerState,
  type PreviewPlayerProps,
} from "./preview/preview-player.tsx";
export { Scrubber, type ScrubberProps } from "./preview/scrubber.tsx";
export { WaveBars, type WaveBarsProps } from "./preview/wave-bars.tsx";

// Helpers for controls of a screen's own
export { classes } from "./controls/classes.ts";
export { isInField, isTyping, useWheel } from "./controls/events.ts";
export { useMediaQuery, useReducedMotion } from "./controls/media-query.ts";
