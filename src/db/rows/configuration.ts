/** `settings` */
export interface SettingRow {
  key: string;
  /**
   * Text whatever the setting means, so readers must parse it. The string "0" is truthy in
   * JavaScript, and a bare truth test would take it for a set flag.
   */
  value: string | null;
  updated_at: string;
}

/** `printers` */
export interface PrinterRow {
  id: string;
  name: string;
  connection_type: 'network' | 'usb' | 'webusb';
  ip_address: string | null;
  /**
   * Not nullable even for a 'usb' printer. A port number is therefore no sign of a network
   * connection; `connection_type` decides that.
   */
  port: number;
  is_default: number;
  cash_drawer_pulse_enabled: number;
  paper_width: string;
  text_size: 'normal' | 'large' | 'extra_large';
  created_at: string;
  updated_at: string;
}

/** `kitchen_stations` */
export interface KitchenStationRow {
  id: string;
  name: string;
  description: string | null;
  /** JSON text. */
  category_ids: string | null;
  printer_id: string | null;
  printer_ip: string | null;
  printer_port: number;
  printer_name: string | null;
  is_active: number;
  sort_order: number;
  created_at: string;
  updated_at: string;
}

/** `installed_print_templates`. A receipt template that came with a tax pack. */
export interface InstalledPrintTemplateRow {
  template_id: string;
  pack_id: string;
  pack_version_id: string;
  country: string;
  jurisdiction: string;
  display_name: string;
  /**
   * JSON kept as text, like the other `_json` columns. It has to be parsed before use and
   * serialised again before a write.
   */
  paper_widths_json: string;
  renderer_json: string;
  template_payload_json: string;
  status: string;
  created_at: string;
}

/** `merchant_print_templates` */
export interface MerchantPrintTemplateRow {
  id: string;
  business_id: string;
  name: string;
  origin: 'created' | 'imported' | 'cloned';
  /** JSON text. */
  derived_from: string | null;
  document_type: 'receipt';
  schema_version: number;
  payload_json: string;
  status: 'draft' | 'active' | 'archived';
  /**
   * A single column, so the row holds at most one earlier payload, and null where there is none.
   */
  previous_payload_json: string | null;
  checksum: string;
  created_by: string | null;
  updated_by: string | null;
  created_at: string;
  updated_at: string;
}
