<?xml version="1.0" encoding="UTF-8"?>
<!-- The same, and also without the history of the data and the description of the system that it was made with. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="remove%20local%20storage%20info.xslt"/>

  <xsl:template match="*[contains(' lineage datalineage procstep prcstep process native envirdesc ', concat(' ',
      translate(local-name(), 'ABCDEFGHIJKLMNOPQRSTUVWXYZ', 'abcdefghijklmnopqrstuvwxyz'), ' '))]"/>
</xsl:stylesheet>
